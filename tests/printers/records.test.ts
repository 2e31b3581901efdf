import { describe, expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { clock } from '../support/clock.ts';
import { addPrinter, closedPort, connectPrinter } from '../support/printers.ts';
import { openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { printOnPaper } from '../support/thermal-paper.ts';

const shop = useShop();
const NAME_RULE = 'name must be 1-128 characters and cannot contain control characters.';

const defaults = () =>
  sql<{ name: string }>('SELECT name FROM printers WHERE is_default = 1')
    .all()
    .map(({ name }) => name);

describe('records', () => {
  it('keeps exactly one default, and hands it to the oldest', async () => {
    const add = (name: string, changes = {}) => {
      clock.advance({ seconds: 1 });
      return addPrinter(shop.owner, { name, ...changes });
    };
    const zed = await add(' Zed ', { is_default: false });
    expect(zed).toMatchObject({ name: 'Zed', is_default: 1, port: 9100, paper_width: 'cols-42', text_size: 'normal' });
    const path = `/api/printers/${zed.id}`;
    expect(await shop.owner.put(path, { is_default: false, name: 'Other' })).toMatchObject({
      status: 409,
      body: { error: 'At least one printer must remain default' },
    });
    expect((await shop.owner.delete(path)).body.error).toBe('Cannot delete the only default printer');

    const alpha = await add('Alpha');
    const bar = await add('Bar TM-T88', { is_default: true, paper_width: 'cols-32' });
    expect(bar).toMatchObject({ profile_id: 'epson-tm-series', capabilities: { raster: { widthDots: 384 } } });
    expect((await shop.owner.get(path).ok()).printer).toEqual({ ...zed, is_default: 0 });

    await shop.owner.put(`/api/printers/${bar.id}`, { is_default: false }).ok();
    expect(defaults()).toEqual(['Zed']);
    await shop.owner.delete(path).ok();
    expect(defaults()).toEqual(['Alpha']);
    await shop.owner.post(`/api/printers/${bar.id}/set-default`).ok();
    expect(defaults()).toEqual(['Bar TM-T88']);
    expect((await shop.owner.put(`/api/printers/${alpha.id}`, { ip_address: null })).status).toBe(400);
    expect((await shop.owner.put(path, { port: 0 })).status).toBe(404);
  });

  it.each([
    [{ name: '  ', connection_type: 7 }, 'name is required'],
    [{ name: 'x'.repeat(129), connection_type: '' }, NAME_RULE],
    [{ name: 'Front\n' }, NAME_RULE],
    [{ connection_type: null }, 'connection_type is required'],
    [{ connection_type: 'serial' }, 'connection_type must be network | usb | webusb'],
    [{ port: '9100', is_default: 1 }, 'port must be an integer between 1 and 65535'],
    [{ cash_drawer_pulse_enabled: null }, 'cash_drawer_pulse_enabled must be a boolean'],
    [{ paper_width: '80mm' }, 'paper_width must be cols-32, cols-36, cols-40, cols-42, cols-44, or cols-48'],
    [{ text_size: 'huge' }, 'text_size must be normal, large, or extra_large'],
    [{ ip_address: ' ' }, 'ip_address is required for network printers'],
  ])('refuses %j', async (changes, error) => {
    const printer = { name: 'Front', connection_type: 'network', ip_address: '10.0.0.9', ...changes };
    expect(await shop.owner.post('/api/printers', printer)).toMatchObject({ status: 400, body: { error } });
    expect(defaults()).toEqual([]);
  });

  it('shows a cashier that a printer is ready, but not where it is', async () => {
    const { id } = await addPrinter(shop.owner);
    await addPrinter(shop.owner, { name: 'Back' });
    const cashier = await shop.as('cashier');
    expect(await cashier.get('/api/printers').ok()).toEqual({
      printers: [{ id, name: 'Front', connection_type: 'network', is_default: 1, readiness_state: 'configured' }],
    });
    for (const path of [id, 'detect', 'supported'])
      expect((await cashier.get(`/api/printers/${path}`)).status).toBe(403);
    expect((await shop.owner.get('/api/printers/supported').ok()).printers).toHaveLength(4);
  });
});

describe('test pages and the drawer', () => {
  it('prints a ruler of the paper width, and image bands on request', async () => {
    const printer = await connectPrinter(shop.owner);
    await shop.owner.post(`/api/printers/${printer.id}/test`, { rasterProbe: 'true' }).ok();
    const plain = await printer.nextPaper();
    expect(plain.text).toEqual(
      expect.arrayContaining([
        'Columns: 42',
        `${'1234567890'.repeat(4)}12`,
        'X'.repeat(42),
        'Time: 3/10/2026, 8:00:00 AM',
      ]),
    );
    expect(plain).toMatchObject({ images: [], cuts: 1 });

    await shop.owner.post(`/api/printers/${printer.id}/test`, { rasterProbe: true }).ok();
    const probe = await printer.nextPaper();
    expect([probe.images.map((band) => band.length), probe.cuts]).toEqual([[48, 48, 24], 1]);
  });

  it('opens the drawer only during a shift', async () => {
    const printer = await connectPrinter(shop.owner);
    const kick = () => shop.owner.post('/api/printers/kick-drawer');
    expect(await kick()).toMatchObject({ status: 409, body: { error: 'open_cash_shift_required' } });
    await openShift(shop.owner);
    expect(await kick().ok()).toEqual({ success: true });
    expect((await printer.nextJob()).toString('hex')).toBe('1b700019fa');
  });

  it("tells the manager the printer's reason, and the till nothing of it", async () => {
    const { id } = await addPrinter(shop.owner, { port: await closedPort() });
    await openShift(shop.owner);
    expect((await shop.owner.post(`/api/printers/${id}/test`)).body.detail).toMatch(
      /^Network error: connect ECONNREFUSED/,
    );
    expect((await shop.owner.post('/api/printers/test-active')).body).toEqual({ error: 'Test print failed' });
    expect((await shop.owner.post('/api/printers/kick-drawer')).body).toEqual({ error: 'Cash drawer kick failed' });
  });

  it('hands the page to a till with a printer of its own', async () => {
    expect((await shop.owner.post('/api/printers/test-active')).status).toBe(404);
    const answer = await shop.owner.post('/api/printers/test-active', { registerPrinter: { paperWidth: 58 } }).ok();
    expect(answer).toMatchObject({ webusb: true, printerName: 'Register printer' });
    expect(printOnPaper(Buffer.from(answer.bytes)).text).toContain('X'.repeat(32));
  });
});
