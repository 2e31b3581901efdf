/**
 * One day of a café, on the built register in a process of its own. 10% tax is added to the prices.
 *
 * | What                                                 | Net   | Tax   | Total | Drawer |
 * |------------------------------------------------------|-------|-------|-------|--------|
 * | opening float                                        |       |       |       | 100.00 |
 * | table 7, Ana, by card: sandwich, 2 coffees with shot | 20.00 |  2.00 | 22.00 | 100.00 |
 * | table 7, Ben, in cash: sandwich, cake                | 15.00 |  1.50 | 16.50 | 116.50 |
 * | at the counter, in cash: 2 cakes, tea                | 13.00 |  1.30 | 14.30 | 130.80 |
 * | the tea is refunded in cash                          | -3.00 | -0.30 | -3.30 | 127.50 |
 * | the window cleaner is paid 12.00 from the drawer     |       |       |       | 115.50 |
 *
 * 52.80 is taken and 49.50 kept. The count finds 115.00, which is 0.50 short. Of 20 cakes 17 are left.
 * The profit is 49.50 less 4.50 of tax, 14.00 for 2 sandwiches at 4.00 and 3 cakes at 2.00, and the 12.00: 19.00.
 */
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import ExcelJS from 'exceljs';
import { expect, it } from 'vitest';
import type { Client, Json } from '../support/client.ts';
import { openScreen } from '../support/kitchen-screen.ts';
import { createMenu } from '../support/menu.ts';
import { connectPrinter } from '../support/printers.ts';
import { buildServer, emptyFolder, launchBuilt, signInOwner } from '../support/process.ts';
import { billOrder, line, payBill, placeOrder, sell } from '../support/sale.ts';
import { openShift } from '../support/shift.ts';
import { APPROVAL_PINS, emailOf, MASTER_PIN, PASSWORD, setupRequest } from '../support/shop.ts';
import { enableTax } from '../support/tax.ts';
import type { Paper } from '../support/thermal-paper.ts';

type Launched = ReturnType<typeof launchBuilt>;
/**
 * Follows what setUpCafe returns, so a field added there reaches every step of the day.
 */
type Cafe = Awaited<ReturnType<typeof setUpCafe>>;

// The steps share one register and one database, and the expected sums build on the steps before,
// so their order is fixed.
it('trades for a day, closes it, and gets it back from the backup', async () => {
  // The same build is started four times: for the day, for the restore and once on each of the two
  // folders.
  const [server, dataDir] = [buildServer(), emptyFolder()];
  const register = launchBuilt([server], dataDir);
  const cafe = await setUpCafe(register);
  const { owner, cashier, menu, today } = cafe;

  // These are cents, the float of 100.00. The shift's id is needed again for closing it.
  const shift = await openShift(cashier, 10_000);
  const order = await takeTableOrder(cafe);
  await cook(cafe, order);
  await splitAndPay(cafe, order);
  await sellAndRefund(cafe);
  await payWindowCleaner(cafe);
  await close(cafe, shift.id);
  await checkExports(cafe);

  // Promise.all keeps the order of the paths, so two snapshots can be compared place by place. The
  // client is a parameter because the books are read again from other processes.
  const books = (by: Client) =>
    Promise.all(
      [`reports/z-report?date=${today}`, 'orders', 'bills', 'refunds', 'expenses', 'products'].map((path) =>
        by.get(`/api/${path}`).ok(),
      ),
    );
  const closedBooks = await books(owner);
  const backup = await owner.post('/api/db/backup', { master_pin: MASTER_PIN }).ok();
  // Tea is not counted in stock. A backup that is older than a stock movement would be refused.
  await placeOrder(cashier, [line(menu.tea)]);
  // Shows that the books do notice a change. Otherwise the comparison after the restore would also
  // pass if nothing had been restored.
  expect(await books(owner)).not.toEqual(closedBooks);
  // The restore works on the same data folder, so the register has to be gone first.
  await stop(register);

  const restore = launchBuilt([server, '--restore', backup.path], dataDir);
  // The restore reads the master PIN from its input and ends by itself, so it is waited for and
  // not stopped.
  restore.child.stdin.end(`${MASTER_PIN}\n`);
  expect(await restore.exitCode).toBe(0);

  // On a new computer the backup is simply put in the database's place.
  const newComputer = emptyFolder();
  copyFileSync(backup.path, join(newComputer, 'mirel.db'));

  // The first folder was restored by the register, the second only got the file. Both have to show
  // the books as they were at the backup, without the later tea.
  for (const folder of [dataDir, newComputer]) {
    const restarted = launchBuilt([server], folder);
    const ownerAgain = await signInOwner(restarted);
    expect(await books(ownerAgain)).toEqual(closedBooks);
    if (folder === newComputer)
      await ownerAgain.post('/api/db-tools/master-pin/reset', { pin: '2468', confirm_pin: '2468' }).ok();
    await stop(restarted);
  }
}, 180_000);

/**
 * The owner comes first, because staff, menu, tax, table and printers are all created with the
 * owner's token.
 */
async function setUpCafe(register: Launched) {
  const { main, kitchen, serverApp } = await register.ready();
  const { timezone, today } = zoneAtNoon();
  await main.post('/api/auth/setup/initialize', setupRequest({ timezone })).ok();
  const owner = await signIn(main, 'owner');
  // The role is also the name and the source of the email, which is why the printed report later
  // reads 'server x2' and 'cashier x1'.
  const hire = async (role: string, listener: Client) => {
    await owner.post('/api/staff', { name: role, email: emailOf(role), password: PASSWORD, role }).ok();
    return signIn(listener, role);
  };

  const menu = await createMenu(owner);
  await enableTax(owner, { rate: 10 });
  await owner.put('/api/settings/split_checks_enabled', { value: 'true' }).ok();
  const { table } = await owner.post('/api/tables', { number: '7' }).ok();
  const front = await connectPrinter(owner, { name: 'Front' });
  const grill = await connectPrinter(owner, { name: 'Grill' });
  // Only the food category gets a station. Its dishes are therefore expected on the grill's paper
  // and the coffee on the front one.
  await owner.post('/api/kitchen-stations', { name: 'Grill', category_ids: [menu.food.id], printer_id: grill.id }).ok();

  const [cashier, waiter, chef] = [
    await hire('cashier', main),
    await hire('server', serverApp),
    await hire('chef', kitchen),
  ];
  // Opened before any order exists, so that cook sees the order arrive on an empty board.
  const screen = await openScreen({ ports: { server: portOf(main), kds: portOf(kitchen) } }, chef);
  expect(screen.firstBoard.orders).toEqual([]);
  return { today, owner, cashier, waiter, screen, menu, table, front, grill };
}

async function takeTableOrder(cafe: Cafe): Promise<Json> {
  const { waiter, menu, table, front, grill } = cafe;
  const items = [line(menu.sandwich, 2), line(menu.coffee, 2, { addons: [{ id: menu.shot.id }] }), line(menu.cake)];
  const request = { type: 'dine_in', table_id: table.id, items };
  // Both calls carry the same key, so the second has to return the first order and not place
  // another.
  const send = () => waiter.post('/api/orders', request, { 'Idempotency-Key': 'table-7' }).ok();
  const { order } = await send();
  // 2 sandwiches at 10.00, 2 coffees with shot at 5.00 and a cake at 5.00 make 35.00, and 10% of
  // that is 3.50.
  expect(order).toMatchObject({ status: 'pending', subtotal: 35, tax_amount: 3.5, total: 38.5 });
  expect((await send()).order.id).toBe(order.id);
  expect(await tableStatus(cafe)).toBe('occupied');

  await waiter.post('/api/printers/print-kot', { orderId: order.id }).ok();
  // Keeps rows such as '2x Sandwich', which begin with a count, and drops the rest of the ticket.
  const dishesOn = (paper: Paper) => rowsOf(paper).filter((row) => /^\d+x /.test(row));
  expect(dishesOn(await grill.nextPaper())).toEqual(['2x Sandwich', '1x Cake']);
  expect(dishesOn(await front.nextPaper())).toEqual(['2x Coffee']);
  return order;
}

async function cook({ screen, cashier }: Cafe, order: Json): Promise<void> {
  let board = await screen.next();
  // Boards that still show no order are passed over.
  while (board.orders.length === 0) board = await screen.next();
  expect(board.orders).toMatchObject([{ id: order.id, items: [{ quantity: 2 }, { quantity: 2 }, { quantity: 1 }] }]);

  for (const status of ['preparing', 'ready', 'served']) {
    // All three updates go out before an answer is read. Boards that arrive in between are
    // filtered out below.
    for (const { id } of order.items) screen.send({ type: 'status_update', order_item_id: id, status });
    const answers = (await screen.received()).filter(({ type }) => type !== 'initial_data');
    // The arrays must be equally long, so this also demands exactly one answer for each item.
    expect(answers).toMatchObject(Array(3).fill({ type: 'status_updated', status }));
    // Checked once all items have the status, as the order is expected to follow them.
    expect((await cashier.get(`/api/orders/${order.id}`).ok()).order.status).toBe(status);
  }
}

async function splitAndPay(cafe: Cafe, order: Json): Promise<void> {
  const { cashier, front } = cafe;
  // Relies on the items coming back in the order in which takeTableOrder listed them.
  const [sandwiches, coffees, cake] = order.items;
  const share = ({ id }: Json, quantity: number) => ({ order_item_id: id, quantity });
  // The two checks together use up the order: one sandwich each, both coffees for Ana, the cake
  // for Ben.
  const checks = [
    { label: 'Ana', items: [share(sandwiches, 1), share(coffees, 2)] },
    { label: 'Ben', items: [share(sandwiches, 1), share(cake, 1)] },
  ];
  const bill = await billOrder(cashier, order);
  const { bills } = await cashier.post(`/api/bills/${bill.id}/split-check`, { checks }).ok();
  expect(bills).toMatchObject([
    { subtotal: 20, tax_amount: 2, total: 22 },
    { subtotal: 15, tax_amount: 1.5, total: 16.5 },
  ]);

  const [ana, ben] = bills;
  await payBill(cashier, ana, [{ method: 'card' }]);
  // One check is still open, so the table must not be free yet. Ben's payment settles the last
  // one, which frees the table and completes the order.
  expect(await tableStatus(cafe)).toBe('occupied');
  // 20.00 is handed over for 16.50. Only the 16.50 counts as paid, and the receipt shows the 3.50
  // of change.
  const paid = await payBill(cashier, ben, [{ method: 'cash', amount: 20 }]);
  expect(paid).toMatchObject({ payment_status: 'paid', paid_amount: 16.5, balance: 0 });
  expect(await tableStatus(cafe)).toBe('available');
  expect((await cashier.get(`/api/orders/${order.id}`).ok()).order.status).toBe('completed');

  await cashier.post('/api/printers/print-bill', { billId: ben.id }).ok();
  const receipt = rowsOf(await front.nextPaper());
  const amounts = receipt.filter((row) => /\d\.\d\d$/.test(row));
  // The item lines add up to the total of 16.50, since the subtotal of 15.00 is net.
  expect(amounts).toEqual([
    // A line is printed with its tax.
    'Sandwich 1 $11.00',
    'Cake 1 $5.50',
    'Subtotal $15.00',
    'VAT @10% $1.50',
    'TOTAL $16.50',
    'Cash $16.50',
    'Cash Received $20.00',
    'Change Returned $3.50',
  ]);
}

async function sellAndRefund({ owner, cashier, menu }: Cafe): Promise<void> {
  const { order, bill } = await sell(cashier, [line(menu.cake, 2), line(menu.tea)]);
  // 2 cakes at 5.00 and a tea at 3.00 are 13.00, plus 1.30 of tax.
  expect(bill).toMatchObject({ payment_status: 'paid', paid_amount: 14.3 });

  const { user } = await owner.get('/api/auth/me').ok();
  const approval = { approver_id: user.id, override_pin: APPROVAL_PINS.owner };
  const tea = { bill_id: bill.id, order_item_id: order.items[1].id, method: 'cash' };
  const { refund } = await owner.post('/api/refunds', { ...tea, ...approval }).ok();
  // The tea's 3.00 and its tax of 0.30, in cents.
  expect(refund.amount_cents).toBe(330);
}

async function payWindowCleaner({ owner, today }: Cafe): Promise<void> {
  // The path is part of the key, so the three writes have three different keys and none is taken
  // for a repeat of another.
  const write = (path: string, body: object) =>
    owner.post(`/api/expenses${path}`, body, { 'Idempotency-Key': `windows${path}` }).ok();
  const { category } = await write('/categories', { name: 'Windows' });
  const cleaning = { category_id: category.id, description: 'Window cleaner', amount_minor: 1200, incurred_on: today };
  const { expense } = await write('', cleaning);
  await write(`/${expense.id}/payments`, { amount_minor: 1200, method: 'cash' });
}

async function close({ owner, cashier, menu, front, today }: Cafe, shiftId: number): Promise<void> {
  // 100.00 + 16.50 + 14.30 - 3.30 - 12.00 = 115.50. Ana's 22.00 went by card and isn't in the
  // drawer.
  const drawer = { expected_cash_cents: 11_550, counted_cash_cents: 11_500, variance_cents: -50 };
  const closeShift = (confirm_shortage: boolean) =>
    cashier.post(`/api/cash-sessions/${shiftId}/close`, { counted_cash_cents: 11_500, confirm_shortage });
  // The refusal is the expected answer, hence no ok(). It has to leave the shift open, as the next
  // call closes it with the shortage confirmed.
  expect(await closeShift(false)).toMatchObject({ status: 409, body: { code: 'counted_below_expected' } });
  expect(await closeShift(true).ok()).toMatchObject(drawer);

  const count = { business_date: today, opening_float_cents: 10_000, counted_cash_cents: 11_500 };
  const { zReport } = await owner.post('/api/cash-closures', count).ok();
  // 22.00 + 16.50 + 14.30 = 52.80 gross, less 3.30 refunded. The three bills are the two checks
  // and the counter sale, so the bill that was split doesn't count as a fourth.
  expect(zReport).toMatchObject({
    ...drawer,
    gross_collected_cents: 5280,
    refunded_cents: 330,
    net_collected_cents: 4950,
    pay_out_cents: 1200,
    bill_count: 3,
  });
  // One cake went to Ben and two over the counter, which leaves 17 of 20.
  expect((await owner.get(`/api/products/${menu.cake.id}`).ok()).product.stock_quantity).toBe(17);

  await owner.post(`/api/cash-closures/${zReport.id}/print`).ok();
  // The table's two checks count for the waiter who took the order, though the cashier received
  // the money.
  expect(rowsOf(await front.nextPaper())).toEqual(
    expect.arrayContaining(['server x2 $38.50', 'cashier x1 $14.30', '$115.50', 'SHORT $0.50', 'Net profit $19.00']),
  );
}

async function checkExports({ owner, today }: Cafe): Promise<void> {
  const csvRows = async (path: string) => (await owner.get(`/api/reports/${path}&format=csv`).ok()).split('\n');
  expect(await csvRows(`z-report/export?date=${today}`)).toEqual(
    expect.arrayContaining([
      'summary,Gross Sales,,,,52.8',
      'summary,Net Collections,,,,49.5',
      'summary,Expenses,,,,12',
      'summary,Cash Variance,,,,-0.5',
    ]),
  );

  const sales = `daily-sales/export?from=${today}&to=${today}`;
  // The tax is 2.00 + 1.50 + 1.30, before the refund. Cash is net of it: 16.50 + 14.30 - 3.30 =
  // 27.50.
  const totals = [
    'gross_collected,52.8',
    'refunds_issued,3.3',
    'tax_total,4.8',
    'payment_card,22',
    'payment_cash,27.5',
  ];
  expect(await csvRows(`${sales}&part=summary`)).toEqual(expect.arrayContaining(totals));

  const { bytes } = await owner.get(`/api/reports/${sales}&format=xlsx`);
  const workbook = await new ExcelJS.Workbook().xlsx.read(Readable.from(bytes));
  const summary = workbook.getWorksheet('Summary')?.getColumn(2).values;
  // The cells have to hold numbers, as text such as '52.8' would not be equal.
  expect(summary).toEqual(expect.arrayContaining([52.8, 3.3, 49.5]));
}

/** Another process has the real clock. In this zone it shows about noon, so the day cannot end during the test. */
function zoneAtNoon() {
  const now = new Date();
  // At 15:00 UTC this is 3 and gives Etc/GMT+3, which despite its sign lies three hours behind
  // UTC: 12:00. At 02:00 it is -10 and gives Etc/GMT-10, ten hours ahead: again 12:00.
  const hoursWest = now.getUTCHours() - 12;
  const timezone = `Etc/GMT${hoursWest < 0 ? '' : '+'}${hoursWest}`;
  // The shift leads to noon of the same date, so the UTC date is also the local one.
  return { timezone, today: now.toISOString().slice(0, 10) };
}

async function signIn(listener: Client, name: string): Promise<Client> {
  const { access_token } = await listener.post('/api/auth/login', { email: emailOf(name), password: PASSWORD }).ok();
  return listener.withToken(access_token);
}

async function stop({ child, exitCode }: Launched): Promise<void> {
  child.kill('SIGTERM');
  // Waiting for the exit also ensures that the process no longer uses its folder when the next one
  // starts there.
  expect(await exitCode).toBe(0);
}

async function tableStatus({ owner, table }: Cafe): Promise<string> {
  return (await owner.get(`/api/tables/${table.id}`).ok()).table.status;
}

function portOf({ origin }: Client): number {
  return Number(new URL(origin).port);
}

function rowsOf({ text }: Paper): string[] {
  // Columns are padded with spaces. Reduced to single ones, a row compares as 'Cake 1 $5.50'
  // whatever the paper's width.
  return text.map((row) => row.trim().replace(/\s+/g, ' '));
}
