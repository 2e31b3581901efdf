import { expect, it } from 'vitest';
import { addProduct } from '../support/menu.ts';
import { connectPrinter } from '../support/printers.ts';
import { emptyFolder, launch, signInOwner } from '../support/process.ts';
import { line, sell } from '../support/sale.ts';
import { addTemplate, CHECKSUM, payloadWith, TEMPLATES } from './fixtures.ts';

it('takes a template to a second shop, where its choice and history outlast a restart', {
  timeout: 120_000,
}, async () => {
  const dataDir = emptyFolder();
  const second = launch(dataDir);
  const [source, till] = await Promise.all([
    signInOwner(launch(emptyFolder()), { setUp: true }),
    signInOwner(second, { setUp: true }),
  ]);
  const exported = await source.get(`${TEMPLATES}/${await addTemplate(source, 'activate')}/export`);
  const { template } = await till.post(`${TEMPLATES}/import`, { file: exported.bytes.toString() }).ok();
  expect(template).toMatchObject({ status: 'draft', checksum: CHECKSUM });

  const path = `${TEMPLATES}/${template.id}`;
  await till.post(`${path}/activate`).ok();
  await till.put('/api/settings/bill_template', { value: template.id }).ok();
  await till.put(path, { payload: payloadWith('TO PAY') }).ok();
  const { bill } = await sell(till, [line(await addProduct(till, { price: 3 }))]);
  second.child.kill('SIGTERM');
  await second.exitCode;

  const restarted = await signInOwner(launch(dataDir));
  const printer = await connectPrinter(restarted);
  await restarted.post('/api/printers/print-bill', { billId: bill.id }).ok();
  expect((await printer.nextPaper()).text.join('\n')).toMatch(/TO PAY +\$3\.00/);
  expect((await restarted.post(`${path}/rollback`).ok()).template.checksum).toBe(CHECKSUM);
});
