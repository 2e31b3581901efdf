import { expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { renderPluginReceipt } from '../../src/print/layouts/receipt.ts';
import { rasterizeIfEnabled } from '../../src/printers/jobs/raster-fallback.ts';
import { type PaperOptions, paperFor } from '../../src/printers/paper.ts';
import { addProduct } from '../support/menu.ts';
import { packTemplate, SAMPLE_RECEIPT } from '../support/print-samples.ts';
import { connectPrinter } from '../support/printers.ts';
import { line, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { printOnPaper } from '../support/thermal-paper.ts';

const shop = useShop();

it('prints foreign tickets, receipts and menus all at once, every band inked', async () => {
  const printer = await connectPrinter(shop.owner);
  const requests: [string, object][] = [['menu', {}]];
  for (const name of ['Борщ', 'Пельмени', 'شاي بالنعناع']) {
    const { order, bill } = await sell(shop.owner, [line(await addProduct(shop.owner, { name }))]);
    requests.push(
      ['kot', { orderId: order.id, items: [{ product_name: name, quantity: 1 }] }],
      ['bill', { billId: bill.id }],
    );
  }
  const answers = await Promise.all(
    requests.map(([what, body]) => shop.owner.post(`/api/printers/print-${what}`, body).ok()),
  );

  for (const { warnings } of answers) {
    expect(warnings).toEqual([]);
    const { images, cuts } = await printer.nextPaper();
    expect([images.length > 0, cuts]).toEqual([true, 1]);
    for (const band of images) expect(band.flat().filter(Boolean).length).toBeGreaterThan(50);
  }
});

const inkWide = (rows: number[][]) => Math.max(...rows.map((row) => row.lastIndexOf(1))) + 1;

it.each([
  ['US', 'USD', 'en'],
  ['GB', 'GBP', 'en'],
  ['DE', 'EUR', 'de'],
  ['IN', 'INR', 'hi'],
])(
  'ends drawn and native amounts at one edge, within a head of 512 dots, in %s',
  async (country, currency, language) => {
    upsertSettings({ country, currency, language });
    const printer = await connectPrinter(shop.owner);
    const products = [await addProduct(shop.owner, { name: 'Café' }), await addProduct(shop.owner, { name: 'Tea' })];
    const { bill } = await sell(
      shop.owner,
      products.map((product) => line(product)),
    );
    await shop.owner.post('/api/printers/print-bill', { billId: bill.id }).ok();

    const { strips, text, images } = printOnPaper(await printer.nextJob(), { headDots: 512 });
    const edges = [...text.filter((row) => /\w$/.test(row)).map((row) => row.length * 12), ...images.map(inkWide)];
    // The heading, the two products, their sum, the total and the payment.
    expect(edges.filter((edge) => edge > 500 && edge <= 504)).toHaveLength(6);
    // The shop's name is drawn too. Only the printer knows the middle of its paper.
    expect(strips[0]).toMatchObject({ rows: images[0], centred: true });
  },
);

it('ends drawn amounts with the lines of a template that is narrower than the paper', async () => {
  const items = [{ product_name: 'Café', quantity: 1, total: 5 }];
  const records = { ...SAMPLE_RECEIPT, order: { ...SAMPLE_RECEIPT.order, items } };
  const template = packTemplate({ widthProfiles: [{ columns: 32, layout: {} }] });
  const layOut = (paper: PaperOptions) => renderPluginReceipt(records, template, paper);
  const { data } = await rasterizeIfEnabled('receipt', { data: Buffer.alloc(0), warnings: [] }, layOut, paperFor({}));
  const { text, images } = printOnPaper(data);
  expect(text).toContain('='.repeat(32));
  expect(images.map((rows) => [rows[0]?.length, Math.ceil(inkWide(rows) / 12)])).toEqual([[504, 32]]);
});
