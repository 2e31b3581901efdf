import { describe, expect, it } from 'vitest';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { sha256Hex } from '../../src/platform/digest.ts';
import { clock } from '../support/clock.ts';
import { useShop } from '../support/shop.ts';
import { addTemplate, CANONICAL, CHECKSUM, PAYLOAD, payloadWith, TEMPLATES } from './fixtures.ts';

const shop = useShop();

const storedPayloads = () => sqlValue<string>('SELECT payload_json FROM merchant_print_templates').all();
const step = (id: string, name: string) => shop.owner.post(`${TEMPLATES}/${id}/${name}`);
const edit = (id: string, body: object) => shop.owner.put(`${TEMPLATES}/${id}`, body);
const exportOf = (id: string) => shop.owner.get(`${TEMPLATES}/${id}/export`);
const refusal = (status: number, error: string) => ({ status, body: { error } });

describe('creating a template', () => {
  it('stores the canonical text, however the payload was written', async () => {
    const derivedFrom = '{"note":1,"templateId":"t1","type":"merchant-template"}';
    const body = { name: ' Main ', payload: JSON.stringify(PAYLOAD, null, 3), origin: 'cloned', derivedFrom };
    const reply = await shop.owner.post(TEMPLATES, body);

    expect(reply.status).toBe(201);
    expect(reply.body.template).toEqual({
      id: expect.any(String),
      name: 'Main',
      origin: 'cloned',
      derivedFrom: { type: 'merchant-template', templateId: 't1' },
      documentType: 'receipt',
      schemaVersion: 1,
      status: 'draft',
      hasPreviousPayload: false,
      checksum: CHECKSUM,
      createdBy: shop.owner.id,
      updatedBy: shop.owner.id,
      createdAt: '2026-03-10 12:00:00',
      updatedAt: '2026-03-10 12:00:00',
    });
    expect(storedPayloads()).toEqual([CANONICAL]);
    const read = await shop.owner.get(`${TEMPLATES}/${reply.body.template.id}/payload`).ok();
    expect(read).toMatchObject({ schemaVersion: 1, checksum: CHECKSUM, payload: PAYLOAD });
  });

  it.each([
    [{ name: '  ' }, 'Template name is required'],
    [{ name: 'x'.repeat(101) }, 'Template name must be at most 100 characters'],
    [{ payload: undefined }, 'Invalid template payload: payload is not valid JSON: '],
    [{ payload: null }, 'Invalid template payload: template payload must be a JSON object'],
    [{ origin: 'found' }, 'origin must be one of: created, imported, cloned'],
    [{ origin: 'cloned' }, 'cloned templates require a derivedFrom reference'],
    [{ derivedFrom: 'null' }, 'derivedFrom must be an object with type and templateId'],
    [{ derivedFrom: { type: 'x' } }, 'derivedFrom.type must be '],
    [{ derivedFrom: { type: 'offline-import' } }, 'derivedFrom.templateId must be a non-empty string'],
    [{ derivedFrom: { type: 'merchant-template', templateId: 't', fileName: 'f' } }, 'only valid for offline-import'],
    [{ derivedFrom: { type: 'offline-import', templateId: 't', fileName: null } }, 'at most 255 characters'],
  ])('refuses %j and writes nothing', async (changes, error) => {
    const reply = await shop.owner.post(TEMPLATES, { name: 'Main', payload: PAYLOAD, ...changes });
    expect(reply).toMatchObject({ status: 400, body: { error: expect.stringContaining(error) } });
    expect(storedPayloads()).toEqual([]);
  });

  it('lists the latest change first, and only the local business', async () => {
    const [first, second, foreign] = [
      await addTemplate(shop.owner),
      await addTemplate(shop.owner),
      await addTemplate(shop.owner),
    ];
    sql("UPDATE merchant_print_templates SET business_id = 'other' WHERE id = ?").run(foreign);
    clock.advance({ seconds: 1 });
    await edit(first, {}).ok();

    expect((await shop.owner.get(TEMPLATES).ok()).templates).toMatchObject([{ id: first }, { id: second }]);
    expect(await step(foreign, 'activate')).toMatchObject(refusal(404, 'Template not found'));
  });
});

describe('the life of a template', () => {
  it('keeps one rollback point, and only for payload changes while active', async () => {
    const id = await addTemplate(shop.owner);
    await edit(id, { payload: payloadWith('Draft') }).ok();
    expect((await step(id, 'activate').ok()).template).toMatchObject({ status: 'active', hasPreviousPayload: false });

    await edit(id, { payload: PAYLOAD }).ok();
    await edit(id, { payload: payloadWith('Second') }).ok();
    await edit(id, { name: 'Renamed', payload: payloadWith('Second') }).ok();
    const { template } = await step(id, 'rollback').ok();

    expect(template).toMatchObject({
      name: 'Renamed',
      status: 'active',
      checksum: CHECKSUM,
      hasPreviousPayload: false,
    });
    expect(storedPayloads()).toEqual([CANONICAL]);
    expect(await step(id, 'rollback')).toMatchObject(refusal(409, 'No previous payload to roll back to'));
  });

  it('ends with the archive', async () => {
    const id = await addTemplate(shop.owner, 'archive');
    expect(await edit(id, {})).toMatchObject(refusal(409, 'Archived templates cannot be edited'));
    expect(await step(id, 'activate')).toMatchObject(refusal(409, 'Archived templates cannot be activated'));
    expect(await step(id, 'rollback')).toMatchObject(refusal(409, 'Archived templates cannot be rolled back'));
    expect(await step(id, 'archive')).toMatchObject(refusal(409, 'Template is already archived'));
    expect((await exportOf(id)).status).toBe(200);
  });

  it('notices a payload that was changed behind its back', async () => {
    const id = await addTemplate(shop.owner, 'activate');
    await edit(id, { payload: payloadWith('Second') }).ok();
    sql("UPDATE merchant_print_templates SET payload_json = '[]', previous_payload_json = '7'").run();

    const mismatch = refusal(409, `Checksum mismatch for template ${id}: stored checksum does not match its payload`);
    for (const call of [step(id, 'activate'), step(id, 'rollback'), exportOf(id)])
      expect(await call).toMatchObject(mismatch);

    await edit(id, {}).ok();
    const details = ['template payload must be a JSON object'];
    expect((await exportOf(id)).body).toEqual({ error: `Invalid stored payload for template ${id}`, details });
    expect(await step(id, 'rollback')).toMatchObject(
      refusal(409, `Previous payload fails current validation: ${details}`),
    );
  });
});

describe('transfer files', () => {
  const importing = (file: unknown, fields = {}) => shop.owner.post(`${TEMPLATES}/import`, { file, ...fields });

  it('carries a template into a shop that has never seen it, as a draft', async () => {
    const id = await addTemplate(shop.owner);
    expect(await exportOf(id)).toMatchObject(refusal(409, 'Only active or archived templates can be exported'));
    await step(id, 'activate').ok();
    const exported = await exportOf(id);
    const file = exported.bytes.toString();

    expect(exported.headers.get('content-disposition')).toBe(
      'attachment; filename="main-receipt.harbrin-template.json"',
    );
    const envelope = {
      format: 'harbrin-merchant-template',
      schemaVersion: 1,
      exportedAt: '2026-03-10T12:00:00.000Z',
      origin: { sourceTemplateId: id, sourceName: 'Main Receipt', sourceChecksum: CHECKSUM },
      checksum: CHECKSUM,
      template: JSON.parse(CANONICAL),
    };
    expect(file).toBe(JSON.stringify(envelope, null, 2));

    sql('DELETE FROM merchant_print_templates').run();
    const { template } = await importing(file, { fileName: '../in/main.json' }).ok();
    expect(template).toMatchObject({ name: 'Main Receipt', origin: 'imported', status: 'draft', checksum: CHECKSUM });
    expect(template.derivedFrom).toEqual({
      type: 'offline-import',
      templateId: sha256Hex(file),
      fileName: 'main.json',
    });
    expect(template.id).not.toBe(id);
  });

  const fileWith = (changes = {}) =>
    JSON.stringify({
      template: PAYLOAD,
      checksum: CHECKSUM.toUpperCase(),
      format: 'harbrin-merchant-template',
      schemaVersion: 1,
      exportedAt: '2025-01-01T00:00:00+02:00',
      ...changes,
    });

  it('reads any key order, and names the draft as asked or by default', async () => {
    expect((await importing(fileWith(), { name: '' }).ok()).template.name).toBe('Imported template');
    expect((await importing(fileWith(), { name: 'Mine' }).ok()).template.name).toBe('Mine');
  });

  it.each([
    [400, 'A template transfer file is required', {}],
    [413, 'Transfer file is 262145 bytes; the maximum allowed size is 262144 bytes', ' '.repeat(262_145)],
    [400, 'Transfer file is not valid JSON: ', '{'],
    [400, 'Invalid template transfer file: root.exportedAt: ', fileWith({ exportedAt: 1, template: {} })],
    [
      400,
      'Invalid template payload: blocks[0].labels.grandTotal: ',
      fileWith({ template: payloadWith('{RAW_BYTES:G3A') }),
    ],
    [409, 'Checksum mismatch: the transfer file was modified', fileWith({ template: payloadWith('итого') })],
    [400, 'Template name is required', fileWith({ origin: { sourceName: '' } })],
  ])('answers %i "%s" and writes nothing', async (status, error, file) => {
    expect(await importing(file)).toMatchObject({ status, body: { error: expect.stringContaining(error) } });
    expect(storedPayloads()).toEqual([]);
  });
});

describe('who may', () => {
  it('lets a manager look but not touch, and a cashier neither', async () => {
    const id = await addTemplate(shop.owner, 'activate');
    const manager = await shop.as('manager');
    expect((await manager.get(`${TEMPLATES}/${id}/payload`)).status).toBe(200);
    const calls = [
      ...['', '/import', `/${id}/activate`, `/${id}/archive`, `/${id}/rollback`].map((path) =>
        manager.post(TEMPLATES + path),
      ),
      manager.put(`${TEMPLATES}/${id}`, {}),
      manager.get(`${TEMPLATES}/${id}/export`),
      (await shop.as('cashier')).get(TEMPLATES),
    ];
    expect((await Promise.all(calls)).map(({ status }) => status)).toEqual(Array(8).fill(403));
  });

  it('shares one budget of 60 writes a minute, refused ones included', async () => {
    const manager = await shop.as('manager');
    for (let count = 0; count < 60; count++) expect((await manager.post(TEMPLATES)).status).toBe(403);
    expect((await exportOf('any')).status).toBe(429);
    expect((await shop.owner.get(TEMPLATES)).status).toBe(200);
  });
});
