import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { log } from '../../src/platform/log.ts';
import { buildEscPosQrCode } from '../../src/print/escpos/qr-code.ts';
import { printZReport } from '../../src/printers/jobs/z-report.ts';
import { getDefaultPrinter } from '../../src/printers/targets.ts';
import { payloadWith, TEMPLATES } from '../print-templates/fixtures.ts';
import { addCustomer } from '../support/customers.ts';
import { addProduct, createMenu, type Menu } from '../support/menu.ts';
import { SAMPLE_CLOSE } from '../support/print-samples.ts';
import { addPrinter, closedPort, connectPrinter } from '../support/printers.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';
import { printOnPaper } from '../support/thermal-paper.ts';

let menu: Menu;
const shop = useShop({
  setup: { store_name: 'Corner Shop' },
  async prepare({ owner }) {
    menu = await createMenu(owner);
  },
});

const print = (what: string, body: unknown) => shop.owner.post(`/api/printers/print-${what}`, body);
const squeezed = (rows: string[]) => rows.map((row) => row.trim().replace(/ +/g, ' '));
const textOf = (bytes: number[]) => squeezed(printOnPaper(Buffer.from(bytes)).text);

describe('receipts', () => {
  it('prints the very bytes of the preview', async () => {
    const customer = await addCustomer(shop.owner, { name: 'Aida' });
    const { bill } = await sell(shop.owner, [line(menu.tea, 2)], { customer_id: customer.id });
    const unplugged = await print('bill', { billId: bill.id, preview: true }).ok();
    expect(unplugged).toMatchObject({ columns: 42, printer: { id: 0, name: 'Default 80mm Preview' }, warnings: [] });
    expect(unplugged.text).toMatch(/Corner Shop.*Aida.*Tea +2 +\$6\.00/s);

    const printer = await connectPrinter(shop.owner, { name: 'TM-T20', paper_width: 'cols-32' });
    const preview = await print('bill', { orderId: bill.order_id, preview: true }).ok();
    expect(await print('bill', { billId: bill.id }).ok()).toEqual({ success: true, warnings: [] });
    expect((await printer.nextJob()).toString('base64')).toBe(preview.escpos_base64);
    expect(printer.jobs).toHaveLength(1);
  });

  it.each([
    [null, null, 'cash', 1],
    ['false', null, 'cash', 0],
    ['true', '["CASH"]', 'cash', 1],
    ['true', '["cash"]', 'card', 0],
    ['true', '[]', 'cash', 0],
    ['true', '[1]', 'card', 1],
    ['true', '["cash box"]', 'Cash Box', 1],
    ['true', 'not json', 'Cash Box', 0],
  ])('with the pulse %s for %s, paying by %s opens the drawer %i times', async (enabled, methods, method, pulses) => {
    const printer = await connectPrinter(shop.owner, { cash_drawer_pulse_enabled: true });
    await shop.owner.post('/api/payment-methods', { name: 'Cash Box' }).ok();
    sql(`DELETE FROM settings WHERE key LIKE 'cash_drawer_pulse%'`).run();
    upsertSettings({
      cash_drawer_pulse_enabled: enabled ?? undefined,
      cash_drawer_pulse_methods: methods ?? undefined,
    });
    const { bill } = await sell(shop.owner, [line(menu.tea)], { payments: [{ method, amount: 3 }] });
    await print('bill', { billId: bill.id }).ok();
    expect((await printer.nextJob()).toString('hex')).toMatch(pulses ? /1d56001b700019fa$/ : /1d5600$/);
  });

  it('shows every charge on a running bill, and a refund on a reprint', async () => {
    const cover = {
      id: 'cover',
      name: 'Cover',
      type: 'fixed',
      value: 2,
      calculation_basis: 'net',
      order_types: ['takeaway'],
    };
    await shop.owner.put('/api/settings/charges', [{ ...cover, is_active: true, is_optional: false }]).ok();
    const order = await placeOrder(shop.owner, [line(menu.sandwich)]);
    const running = await print('bill', { orderId: order.id, preview: true }).ok();
    expect(running.text).toContain(order.order_number);
    expect(running.text).toMatch(/Cover +\$2\.00.*\$12\.00/s);

    const bill = await payBill(shop.owner, await billOrder(shop.owner, order));
    const refund = { bill_id: bill.id, amount: 2.5, method: 'cash', override_pin: '4826', approver_id: shop.owner.id };
    await shop.owner.post('/api/refunds', refund).ok();
    const { text } = await print('bill', { billId: bill.id, preview: true, isReprint: true }).ok();
    expect(text).toMatch(/REPRINT.*Refund.*2\.50/is);
  });

  it('prints through a merchant template from its activation until it is archived', async () => {
    const printer = await connectPrinter(shop.owner);
    const { bill } = await sell(shop.owner, [line(menu.tea)]);
    const printed = async () => {
      const { warnings } = await print('bill', { billId: bill.id }).ok();
      return { warnings, text: (await printer.nextPaper()).text.join('\n') };
    };
    const { template } = await shop.owner.post(TEMPLATES, { name: 'Own', payload: payloadWith('TO PAY') }).ok();
    const path = `${TEMPLATES}/${template.id}`;
    await shop.owner.post(`${path}/activate`).ok();
    await shop.set({ bill_template: JSON.stringify({ source: 'merchant', id: template.id }) });
    expect(await printed()).toEqual({ warnings: [], text: expect.stringMatching(/TO PAY +\$3\.00/) });

    await shop.owner.put(path, { payload: payloadWith('ALL IN') }).ok();
    expect((await printed()).text).toContain('ALL IN');
    await shop.owner.post(`${path}/rollback`).ok();
    expect((await printed()).text).toContain('TO PAY');

    await shop.owner.post(`${path}/archive`).ok();
    const { text, warnings } = await printed();
    expect(text).toMatch(/Tea.*TOTAL +\$3\.00/s);
    expect(warnings).toMatchObject([{ field: 'bill_template', message: expect.stringContaining('is not active') }]);
  });

  it.each([
    ['EG', 'EGP', 'EGP5.00'],
    ['IE', 'EUR', 'EUR5.00'],
    ['IL', 'ILS', 'ILS5.00'],
  ])('prints as text in %s on a printer that shapes Arabic, with %s spelled out', async (country, currency, amount) => {
    const printer = await connectPrinter(shop.owner, { paper_width: 'cols-32' });
    const { bill } = await sell(shop.owner, [line(await addProduct(shop.owner, { name: 'شاي' })), line(menu.cake)]);
    upsertSettings({ country, currency, language: 'ar' });
    await print('bill', { billId: bill.id, arabicShaping: true }).ok();
    const { text } = await printer.nextPaper();
    expect(text).toEqual(expect.arrayContaining(['شاي', 'Cake'].map((name) => `${name.padEnd(18)}1      ${amount}`)));
  });

  it('refuses a waiter, an unclear request and a shop without a printer', async () => {
    const waiter = await shop.as('server');
    const { id } = await placeOrder(shop.owner, [line(menu.tea)]);
    const asWaiter = () => waiter.post('/api/printers/print-bill', { orderId: id, preview: true });
    expect((await asWaiter()).status).toBe(403);
    await shop.set({ server_app_bill_printing_enabled: 'true' });
    await asWaiter().ok();

    expect((await print('bill', {})).body.error).toBe('billId or orderId is required');
    expect((await print('bill', { billId: 1, orderId: id })).body.error).toBe(
      'Provide either billId or orderId, not both',
    );
    expect((await print('bill', { orderId: id, preview: 'true' })).status).toBe(400);
    expect((await print('bill', { billId: [1], preview: true })).body.error).toBe('Bill not found');
  });

  it('goes back to a till whose printer is attached to its browser, laid out for the paper there', async () => {
    await shop.set({ cash_drawer_pulse_enabled: 'true' });
    const { bill } = await sell(shop.owner, [line(menu.tea)]);
    const answers = async (hint: object) => {
      const request = { billId: bill.id, ...hint };
      const { columns, printer, text } = await print('bill', { ...request, preview: true }).ok();
      const { bytes, ...answer } = await print('bill', request).ok();
      expect(answer).toEqual({ success: true, webusb: true, printerName: printer.name, warnings: [] });
      const paper = printOnPaper(Buffer.from(bytes));
      expect([paper.text.join('\n').trimEnd(), paper.drawerPulses]).toEqual([text, 1]);
      return [printer.name, columns];
    };
    const narrow = { registerPrinter: { paperWidth: 58 } };
    expect(await answers(narrow)).toEqual(['Register printer', 32]);
    expect(await answers({ registerPrinter: { paperWidth: 80 } })).toEqual(['Register printer', 42]);

    const tablet = { connection_type: 'webusb', paper_width: 'cols-36', cash_drawer_pulse_enabled: true };
    await addPrinter(shop.owner, { name: 'Tablet', ...tablet });
    sql("DELETE FROM settings WHERE key = 'cash_drawer_pulse_enabled'").run();
    expect(await answers({})).toEqual(['Tablet', 36]);
    expect(await answers(narrow)).toEqual(['Register printer', 32]);

    await shop.set({ server_app_bill_printing_enabled: 'true' });
    const waiter = await shop.as('server');
    expect(await waiter.post('/api/printers/print-bill', { billId: bill.id }).ok()).toMatchObject({ webusb: true });
    const phone = shop.on('serverApp', waiter);
    expect((await phone.post('/api/printers/print-bill', { billId: bill.id })).status).toBe(400);

    const printer = await connectPrinter(shop.owner);
    expect(await print('bill', { billId: bill.id, ...narrow }).ok()).toEqual({ success: true, warnings: [] });
    expect((await printer.nextPaper()).text).toContain('-'.repeat(42));
  });
});

it("gives the courier the order's own address and what is left to collect", async () => {
  const printer = await connectPrinter(shop.owner);
  const customer = await addCustomer(shop.owner, { phone: '+12125550123', address: '1 Home Street' });
  const delivery = { type: 'delivery', customer_id: customer.id, delivery_address: '9 Office Road' };
  const order = await placeOrder(shop.owner, [line(menu.sandwich)], delivery);
  const payment = async () => (await shop.owner.get(`/api/printers/delivery-slip-payment/${order.id}`).ok()).payment;
  const slip = async () => {
    await print('delivery-slip', { orderId: order.id }).ok();
    return (await printer.nextPaper()).text.join('\n');
  };
  await shop.set({ bill_show_customer_phone: 'false' });
  expect(await slip()).toMatch(/Aida.*2125550123.*9 Office Road.*\$10\.00.*Sandwich/s);
  expect(await payment()).toMatchObject({ status: 'unpaid', amountDue: 10, formattedAmountDue: '$10.00' });

  await payBill(shop.owner, await billOrder(shop.owner, order));
  upsertSettings({ bill_delivery_show_customer_phone_always: 'false' });
  expect(await slip()).not.toContain('2125550123');
  expect(await payment()).toMatchObject({ status: 'paid', amountDue: 0 });
});

it.each([
  ['bill', 'receipt', { warnings: [] }],
  ['delivery-slip', 'delivery_slip', {}],
  ['payment-ticket', 'payment_ticket', {}],
])('answers for a %s whose printer is off with a code, a class and a reference', async (what, kind, further) => {
  await addPrinter(shop.owner, { port: await closedPort() });
  const order = await placeOrder(shop.owner, [line(menu.tea)]);
  const { status, body } = await print(what, { orderId: order.id });
  expect(status).toBe(502);
  expect(body).toEqual({
    error: expect.stringMatching(/^Network error: connect ECONNREFUSED/),
    detail: body.error,
    failure_class: 'offline',
    code: `print.${kind}.failed`,
    correlation_id: expect.stringMatching(/^[0-9a-f-]{36}$/),
    stage: 'dispatch',
    ...further,
  });
});

it('keeps what it prints for a guest out of the log file, which support tickets take along', async () => {
  const logged = (['info', 'warn', 'error'] as const).map((level) => vi.spyOn(log, level));
  onTestFinished(() => void vi.restoreAllMocks());
  const printer = await connectPrinter(shop.owner);
  const { bill } = await sell(shop.owner, [line(menu.tea)]);
  await print('bill', { billId: bill.id }).ok();
  expect((await printer.nextJob()).toString('hex')).toMatch(/^1b40/);
  expect(String(logged.flatMap(({ mock }) => mock.calls))).not.toContain('1b 40');
});

describe('payment tickets', () => {
  async function ticketOrder(name = 'Müsli {CUT}') {
    const long = await addProduct(shop.owner, { name: 'Triple chocolate fudge brownie', price: 12.5 });
    const order = await placeOrder(shop.owner, [
      line(long),
      line(await addProduct(shop.owner, { name })),
      line(menu.tea),
    ]);
    sql(`UPDATE order_items SET status = 'cancelled' WHERE product_id = ?`).run(menu.tea.id);
    sql('UPDATE orders SET total = 17.5').run();
    return order;
  }

  it('keeps every amount whole, leaves out cancelled lines and ends in the QR code', async () => {
    const printer = await connectPrinter(shop.owner, { paper_width: 'cols-32' });
    const order = await ticketOrder();
    expect(await print('payment-ticket', { order_id: order.id }).ok()).toEqual({ success: true, warnings: [] });

    const paper = await printer.nextPaper();
    const rule = '-'.repeat(32);
    expect(squeezed(paper.text).slice(4, 14)).toEqual([
      'Type: Takeaway',
      'Date: 3/10/2026, 8:00:00 AM',
      rule,
      '1x Triple chocolate fudge',
      'brownie',
      '$12.50',
      '1x Muesli { CUT } $5.00',
      rule,
      'Total: $17.50',
      'Balance Due: $17.50',
    ]);
    expect(paper).toMatchObject({ qrCodes: [`HARBRIN-TICKET:${order.order_number}`], cuts: 1 });
  });

  it.each([
    ['cols-32', 'normal', 'Ticket #: ORD-20260310-0001', 'HARBRIN-TICKET:ORD-20260310-0001'],
    ['cols-42', 'extra_large', 'Ticket #:|ORD-20260310-0001', 'HARBRIN-TICKET:|ORD-20260310-0001'],
    ['cols-32', 'extra_large', 'Ticket #:|ORD-20260310-|0001', 'HARBRIN-TICKET:|ORD-20260310-|0001'],
  ])('wraps its number, date and instructions on %s at %s size', async (paper_width, text_size, number, code) => {
    const printer = await connectPrinter(shop.owner, { paper_width, text_size });
    await print('payment-ticket', { orderId: (await ticketOrder()).id }).ok();
    const { text } = await printer.nextPaper();
    expect(text.join('|')).toContain(`|${number}|`);
    expect(text.join('|')).toContain(`|${code}|`);
    expect(text.join(' ')).toContain('Date: 3/10/2026, 8:00:00 AM');
    expect(text.join(' ')).toContain('Please pay at the payment counter Scan or enter ticket number to pay:');
  });

  it('does not hang over a name of very many hyphens', async () => {
    const order = await ticketOrder();
    upsertSettings({ business_name: '-'.repeat(600_000) });
    const { bytes } = await print('payment-ticket', { orderId: order.id, preview: true }).ok();
    expect(textOf(bytes)).toContain('PAYMENT TICKET');
  });

  it.each([
    ['TM-T20', {}],
    ['XP-V330M', { startsInChinese: true }],
  ])('prints a name as text on a %s, which has its letters', async (name, model) => {
    const printer = await connectPrinter(shop.owner, { name });
    await print('payment-ticket', { orderId: (await ticketOrder('Köfte')).id }).ok();
    expect(squeezed(printOnPaper(await printer.nextJob(), model).text)).toContain('1x Köfte $5.00');
  });

  it('spells a currency sign that the printer lacks', async () => {
    const order = await ticketOrder();
    upsertSettings({ country: 'PL', currency: 'PLN' });
    const { bytes } = await print('payment-ticket', { orderId: order.id, preview: true }).ok();
    expect(textOf(bytes)).toContain('Total: PLN17,50');
  });

  it("goes back to the till for the till's own printer", async () => {
    const orderId = (await ticketOrder('Борщ {CUT}')).id;
    const own = await print('payment-ticket', { orderId, registerPrinter: { paperWidth: 80 } }).ok();
    expect(own).toMatchObject({ registerPrinter: true, columns: 42 });
    expect(squeezed(own.lines)).toContain('1x Борщ { CUT } $5.00');

    await addPrinter(shop.owner, { name: 'Tablet', connection_type: 'webusb' });
    expect(await print('payment-ticket', { orderId }).ok()).toMatchObject({ webusb: true, printerName: 'Tablet' });
    expect((await print('payment-ticket', { orderId, printerId: 'gone' })).status).toBe(400);
    await addPrinter(shop.owner, { port: await closedPort() });
    expect((await print('payment-ticket', { orderId })).body.code).toBe('print.payment_ticket.failed');
  });

  it('frames the QR payload as printers expect', () => {
    expect(Buffer.from(buildEscPosQrCode('é')).toString('hex')).toBe(
      '1b6101 1d286b0400314132 00 1d286b0300314306 1d286b0300314531 1d286b0500315030c3a9 1d286b0300315130 1b6100'.replaceAll(
        ' ',
        '',
      ),
    );
  });
});

describe('menus', () => {
  it("keeps a product's variants together, and applies filters and paper width to this print only", async () => {
    const variants = [
      { name: 'Short', price: 2 },
      { name: 'Long', price: 3 },
    ];
    await addProduct(shop.owner, { name: 'Espresso', category_id: menu.drinks.id, variants });
    sql('UPDATE products SET stock_quantity = 0 WHERE id = ?').run(menu.cake.id);
    await addPrinter(shop.owner, { name: 'Tablet', connection_type: 'webusb' });
    const other = await connectPrinter(shop.owner);

    const { bytes, ...answer } = await print('menu', { paperWidth: 58 }).ok();
    expect(answer).toEqual({ success: true, webusb: true, printerName: 'Tablet', warnings: [] });
    const rows = textOf(bytes).filter((row) => row.includes('$'));
    expect(rows.map((row) => row.replace(/ ?\.{2,}.*/, ''))).toEqual(
      'Coffee,Espresso (Short),Espresso (Long),Latte (Small),Latte (Large),Tea,Beans,Sandwich'.split(','),
    );
    expect([rows[0]?.length, getDefaultPrinter()?.paper_width]).toEqual([32, 'cols-42']);

    await print('menu', { printerId: other.id, includeOutOfStock: true, includeModifiers: true }).ok();
    expect((await other.nextPaper()).text.join('\n')).toMatch(/Extra shot \(\$1\.00\).*Cake/s);
  });

  it.each([
    [[], 400, 'Request body must be an object'],
    [{ includeModifiers: 'true' }, 400, 'includeModifiers must be a boolean'],
    [{ paperWidth: '80' }, 400, 'paperWidth must be 58 or 80'],
    [{ printerId: 1 }, 400, 'printerId must be a string'],
    [{ printerId: 'gone' }, 404, 'Printer not found'],
    [{}, 400, 'No default printer configured'],
  ])('refuses %j', async (body, status, error) => {
    expect(await print('menu', body)).toMatchObject({ status, body: { error } });
  });

  it('refuses an empty selection, and a store without a country', async () => {
    sql('UPDATE products SET is_active = 0').run();
    expect(await print('menu', {})).toMatchObject({ status: 422, body: { code: 'no_products_to_print' } });
    upsertSettings({ country: '' });
    expect(await print('menu', {})).toMatchObject({ status: 409, body: { error: 'regional_not_configured' } });
  });
});

it('opens the drawer after a Z report', async () => {
  expect(await printZReport(SAMPLE_CLOSE)).toEqual({ ok: false, detail: 'No printer configured' });
  const printer = await connectPrinter(shop.owner);
  expect((await printZReport(SAMPLE_CLOSE, AbortSignal.abort())).detail).toBe('Print cancelled during shutdown');

  const { bytes } = await printZReport(SAMPLE_CLOSE);
  expect(await printer.nextJob()).toEqual(bytes);
  expect(bytes?.toString('hex')).toMatch(/1d56001b700019fa$/);
  const tablet = await addPrinter(shop.owner, { connection_type: 'webusb' });
  expect(await printZReport(SAMPLE_CLOSE, undefined, tablet)).toMatchObject({
    ok: true,
    bytes,
    connection_type: 'webusb',
  });
  expect(printer.jobs).toHaveLength(1);
});
