/** A plausible request for every route, so that a sweep gets past the first check. */
import type { ListedRoute } from '../../scripts/route-list.ts';
import type { Json } from '../support/client.ts';
import { line } from '../support/sale.ts';
import { APPROVAL_PINS, emailOf, MASTER_PIN, PASSWORD, setupRequest } from '../support/shop.ts';
import { type Records, TEMPLATE, TODAY, YESTERDAY } from './busy-shop.ts';
import type { RawRequest } from './requests.ts';

/**
 * A request in parts that can still be changed one by one before onTheWire joins them. It doesn't
 * hold its route, so it has to be joined with the one it was made for: path needs a value for each
 * parameter there.
 */
export interface Sample {
  /** The values of the path's parameters, in their order. */
  readonly path: string[];
  /**
   * Names with their plain values. They reach the target in the order of insertion and unencoded,
   * so a value with & or # in it changes how the target is read.
   */
  readonly query: Record<string, string>;
  /**
   * Undefined for a GET, and then onTheWire gives no JSON either, as JSON.stringify(undefined) is
   * undefined. With another method, a route without an entry gets an empty object.
   */
  readonly body?: Json;
}

/**
 * Used for a parameter whose preceding segment idsBySegment doesn't list, as in
 * db-tools/backups/:fileName/delete. Written like a UUID, it also serves as the client_ticket_id
 * of the support tickets.
 */
const UNKNOWN_ID = '00000000-0000-4000-8000-000000000000';
/**
 * The customer lookup and the scanned code send these digits without +1, and the customer search
 * looks for the 555 in them. A change here doesn't reach those places by itself.
 */
const PHONE = '+12125550123';

/**
 * Builds the lookup tables anew from the records on each call and picks the route's entries. A
 * table is built whole, so a record missing for one route can make the samples of others fail as
 * well.
 */
export function sampleOf({ method, path }: ListedRoute, records: Records): Sample {
  // Routes under users share the entries written for staff: /api/users/:id becomes staff/:id. The
  // ^ leaves authorization/users/:userId as it is, since that has entries of its own.
  const address = path.replace('/api/', '').replace(/^users/, 'staff');
  const name = `${method} ${address}`;
  const ids = idsBySegment(records);
  // Takes the segment right before each parameter. In orders/:id/items/:itemId/discount these are
  // orders and items, which gives the order's id and then that of its first item.
  const usual = [...address.matchAll(/([^/]+)\/:/g)].map(([, segment = '']) => ids[segment] ?? UNKNOWN_ID);
  // Ids may be numbers, such as the 1 for attendance, hence String. An entry of otherIds replaces
  // the usual values as a whole. The body is cloned because the table hands out objects of the
  // records themselves, such as newExpense, and a caller that alters its sample must not alter
  // those.
  return {
    path: (otherIds(records)[name] ?? usual).map(String),
    query: method === 'GET' ? (queries(records)[address] ?? {}) : {},
    body: method === 'GET' ? undefined : structuredClone(bodies(records)[name] ?? {}),
  };
}

/**
 * Fills the route's own path, not the shortened address, so users stays users here. For example,
 * /api/orders/:id/items/:itemId/price with the path values 7 and 9 gives
 * /api/orders/7/items/9/price.
 */
export function onTheWire(route: ListedRoute, { path, query, body }: Sample): RawRequest {
  // shift() below empties the list, so it works on a copy and the sample can be used again.
  const values = [...path];
  const search = Object.entries(query).map(([name, value]) => `${name}=${value}`);
  // The values are taken from the left as the parameters come, and a missing one leaves its place
  // empty. A function as replacement puts the value in as it is, whereas in a string patterns such
  // as $& would be expanded.
  const target = route.path.replace(/:\w+/g, () => values.shift() ?? '');
  return { target: search.length > 0 ? `${target}?${search.join('&')}` : target, json: JSON.stringify(body) };
}

/** What a path parameter names, by the segment before it. */
function idsBySegment(r: Records): Record<string, unknown> {
  // Where a path holds two parameters, their entries have to belong together: items is the first
  // item of the very order under orders. Some segments take something other than their own
  // record's id: held-orders gets that of a table, rates that of the cashier, and floors, roles,
  // settings and template go by a name or key.
  return {
    'addon-groups': r.extras.id,
    attendance: 1,
    payouts: 1,
    messages: 1,
    overrides: r.taxOverride.id,
    addons: r.oatMilk.id,
    bills: r.bill.id,
    'by-ticket': r.order.id,
    'cash-closes': r.dayClose.id,
    'cash-closures': r.dayClose.id,
    'cash-sessions': r.shift.id,
    categories: r.drinks.id,
    counters: r.counter.id,
    customers: r.customer.id,
    'delivery-slip-payment': r.order.id,
    expenses: r.expense.id,
    floors: 'Hall',
    'held-orders': r.freeTable.id,
    items: r.order.items[0].id,
    'kitchen-stations': r.station.id,
    movements: r.movement.id,
    order: r.billed.id,
    'order-items': r.order.items[0].id,
    orders: r.order.id,
    'payment-methods': r.method.id,
    'print-templates': r.template.id,
    printers: r.printer.id,
    product: r.coffee.id,
    products: r.cake.id,
    rates: r.cashier.id,
    roles: 'cashier',
    settings: 'bill_footer_message',
    'shift-closures': 1,
    shifts: r.pastShift.id,
    staff: r.cashier.id,
    suppliers: r.supplier.id,
    supplies: r.supply.id,
    tables: r.table.id,
    template: 'products',
    users: r.cashier.id,
  };
}

/**
 * For routes that need another record than the usual one. The key holds the method, so PUT
 * products/:id changes the latte while other methods on that path keep the cake. An entry has to
 * list a value for every parameter, in their order, as nothing is filled in from the usual ones.
 */
function otherIds(r: Records): Record<string, unknown[]> {
  // The body of this PUT names the variant r.large, which the sale lines in bodies order together
  // with the latte. The purchasing routes below need a product and a variant of that same product,
  // hence both from the pie.
  return {
    'PUT products/:id': [r.latte.id],
    'PUT purchasing/products/:id/variants/:variantId': [r.pie.id, r.pie.variants[0].id],
    'POST purchasing/products/:id/variants/:variantId/receive': [r.pie.id, r.pie.variants[0].id],
    'PATCH expenses/categories/:id': [r.expenseCategory.id],
    'POST expenses/:id/payments/:paymentId/reverse': [r.paidExpense.id, r.expensePayment.id],
    'PATCH orders/:id/schedule': [r.scheduled.id],
    'POST orders/:id/release': [r.scheduled.id],
    'POST tables/:id/deactivate': [r.freeTable.id],
    'PATCH tables/:id/status': [r.freeTable.id],
  };
}

/**
 * Keyed by the address alone, because sampleOf asks here for GET routes only. A GET without an
 * entry is sent without a query.
 */
function queries(r: Records): Record<string, Record<string, string>> {
  // Yesterday and today, under the names start_date and end_date. The money period gets the same
  // two days as from and to, and the Z report a single date.
  const period = { start_date: YESTERDAY, end_date: TODAY };
  // The ticket route is asked by id because idsBySegment puts the order's id into that path. The
  // two have to change together.
  return {
    'customers-search': { q: '555' },
    'crm/lookup': { phone: '2125550123' },
    'kds/display': { station_id: r.station.id },
    'orders/by-ticket/:ticket': { by: 'id' },
    payroll: period,
    'cash-closures/movements': { business_date: TODAY },
    'reports/money-period': { from: YESTERDAY, to: TODAY },
    'reports/customer-sales/export': { ...period, format: 'csv' },
    'reports/daily-sales/export': { format: 'html' },
    'reports/x-report/export': { format: 'html' },
    'reports/shift-closures/:id/export': { format: 'csv' },
    'reports/z-report': { date: YESTERDAY },
    'reports/z-report/export': { date: YESTERDAY, format: 'csv' },
  };
}

/**
 * The bodies refer to the same records as the path values. The edit of an order item, for
 * instance, sends the edit_version of the first item of r.order, which is also the item that the
 * path names.
 */
function bodies(r: Records): Record<string, object> {
  // Goes into the two requests that carry an approval: cancelling an order and refunding.
  const approval = { approver_id: r.owner.id, override_pin: APPROVAL_PINS.owner };
  // The same extra shot goes with the latte in items and with the coffee that replaces an order
  // line.
  const addons = [{ id: r.shot.id, quantity: 1 }];
  // One line with a variant and an add-on and one plain line, so that the tax preview, a new order
  // and added items meet both kinds.
  const items = [line(r.latte, 1, { variant_id: r.large.id, addons }), line(r.cake)];
  // Shared by the four discount routes of orders. The two of bills name their fields type and
  // value instead.
  const discount = { discount_type: 'percentage', discount_value: 10 };
  // Also the base of a variant and of a change to an existing add-on. A later key wins over the
  // spread: { ...addon, name: 'Whole' } keeps the price of 1 and the stock of 5 under another
  // name, and an added id points to r.shot.
  const addon = { name: 'Syrup', price: 1, track_inventory: true, stock_quantity: 5 };
  // One delivery fits the three receive routes, since the path says what is received.
  const delivery = { packs: 2, pack_cost_cents: 300, payment_mode: 'cash', supplier_id: r.supplier.id };
  const ticket = {
    subject: 'Printer',
    message: 'It jams',
    contact_email: emailOf('owner'),
    client_ticket_id: UNKNOWN_ID,
  };
  // Mapped over the items of the billed order, so that each gets a check of its own. The 2 is
  // fixed and doesn't follow the item's own quantity.
  const share = (item: Json) => ({ items: [{ order_item_id: item.id, quantity: 2 }] });
  // Needed for its revision alone. Without a cashier role find gives undefined, and reading the
  // revision below then throws for every route that is not a GET, not just for this role's.
  const cashierRole = r.roles.roles.find(({ role }: Json) => role === 'cashier');
  // Sent for a role and for a user, each time with the revision that belongs to it: the role's
  // own, or that of r.overrides.
  const overrides = [{ permission_id: 'payments.take', effect: 'deny' }];
  // Spread in where more fields go along, and sent by itself where the master PIN is the whole
  // body.
  const pin = { master_pin: MASTER_PIN };

  // A key has to repeat the method and the shortened address letter by letter, parameter names
  // included: one add-on route says :id, the next :groupId. A key that matches no route raises no
  // error, because sampleOf falls back to an empty body.
  return {
    'POST auth/login': { email: emailOf('owner'), password: PASSWORD },
    'POST auth/pin-switch': { pin: '2468' },
    'POST auth/password/change': { current_password: PASSWORD, password: 'battery staple' },
    'POST auth/recover-password': { ...pin, email: emailOf('owner'), new_password: 'battery staple' },
    'POST auth/setup/initialize': setupRequest(),
    'PUT authorization/roles/:role': { revision: cashierRole.revision, overrides },
    'PUT authorization/users/:userId': { revision: r.overrides.revision, overrides },
    'DELETE authorization/users/:userId/overrides': { revision: r.overrides.revision },
    'POST staff': { name: 'Nina', email: emailOf('nina'), password: PASSWORD, role: 'server' },
    'PUT staff/:id': { name: 'Carl' },

    'POST categories': { name: 'Sweets' },
    'PUT categories/:id': { name: 'Hot drinks' },
    'POST products/fetch-url': { url: 'https://pictures.invalid/cake.png' },
    'POST products': { name: 'Pie', price: 5, variants: [{ ...addon, name: 'Whole' }], addon_group_ids: [r.extras.id] },
    'PUT products/:id': { name: 'Flat white', variants: [{ id: r.large.id, name: 'Tall', price: 6 }] },
    'POST products/:id/stock': { action: 'set', quantity: 7, reason: 'Counted' },
    'POST addon-groups': { name: 'Syrups', addons: [addon] },
    'PUT addon-groups/:id': { name: 'More', addons: [{ ...addon, id: r.shot.id }] },
    'POST addon-groups/:groupId/addons': addon,
    'PUT addon-groups/:groupId/addons/:addonId': addon,
    'POST menu-csv/import/categories': { csv: 'name\nSweets' },
    'POST menu-csv/import/products': { csv: 'name,category,price\nPie,Food,5' },
    'POST menu-csv/import/addons': { csv: 'group_name,addon_name,price\nExtras,Ice,1' },

    'POST supplies': { name: 'Flour', base_unit: 'g', stock_quantity: 1000 },
    'PUT supplies/:id': { unit_cost: 5 },
    'POST supplies/counts': {
      counts: [{ supply_id: r.supply.id, quantity: 70 }],
      product_counts: [{ product_id: r.cake.id, quantity: 3 }],
    },
    'POST supplies/:id/movements': { movement_type: 'receive', quantity: 5, unit: 'g' },
    'PUT recipes/product/:productId': { items: [{ supply_id: r.supply.id, quantity: 9, unit: 'g' }] },
    'POST suppliers': { name: 'Dairy' },
    'PUT suppliers/:id': { name: 'Dairy' },
    'PUT purchasing/products/:id': { pack_size: 12 },
    'PUT purchasing/products/:id/variants/:variantId': { pack_size: 12 },
    'POST purchasing/supplies/:id/receive': delivery,
    'POST purchasing/products/:id/receive': delivery,
    'POST purchasing/products/:id/variants/:variantId/receive': delivery,
    'POST purchasing/suppliers/:id/settle': { method: 'cash' },
    'POST purchasing/consignment/return': { product_id: r.cake.id, quantity: 1 },

    'POST expenses/categories': { name: 'Power' },
    'PATCH expenses/categories/:id': { name: 'Lease' },
    'POST expenses': r.newExpense,
    'POST expenses/:id/void': { reason: 'Twice' },
    'POST expenses/:id/replace': { ...r.newExpense, reason: 'Typo' },
    'POST expenses/:id/payments': { amount_minor: 1000, method: 'cash' },
    'POST expenses/:id/payments/:paymentId/reverse': { reason: 'Typo' },
    'PUT payroll/rates/:userId': { shift_rate_cents: 3000, hourly_rate_cents: 0, sales_bps: 0 },
    'PUT payroll/bonus-rule': { min_bills: 3, tiers: [{ min_avg_cents: 100, bonus_cents: 50 }] },
    'PUT payroll/shifts/:sessionId/adjustment': { paid_minutes: 90, note: 'Late' },
    'POST payroll/attendance': { session_id: r.shift.id, user_id: r.cashier.id },
    'POST payroll/payouts': {
      user_id: r.owner.id,
      start_date: YESTERDAY,
      end_date: TODAY,
      amount_cents: 2000,
      from_drawer: true,
    },

    'POST db/import': {
      ...pin,
      data: {
        schema_version: 1,
        data: { settings: [], products: [], users: [], categories: [{ id: 'c', name: 'Sweets' }] },
      },
    },
    'POST db/backup': pin,
    'POST db/restore': { confirmation: 'RESTORE BACKUP', selection_token: 'none' },
    'POST db-tools/backups/:fileName/delete': pin,
    'PUT db-tools/local-backup': { enabled: true },
    'POST db-tools/master-pin/reset': { ...pin, pin: '2468', confirm_pin: '2468' },
    'POST db-tools/currency-reset': pin,
    'POST db-tools/initialize': pin,

    'POST tax/preview': { items },
    'POST tax-packs/ensure-country': { country: 'US' },
    'POST tax-packs/manual-config': {
      inclusive: false,
      categories: [{ tempId: 'a', label: 'Standard', components: [{ label: 'VAT', type: 'percent', value: 5 }] }],
      defaultProductCategoryTempId: 'a',
      packagingCategoryTempId: 'a',
      deliveryCategoryTempId: 'a',
      serviceChargeCategoryTempId: 'a',
    },
    'POST tax-packs/catalog/install': { pack_id: 'sample', version: '1.0.0' },
    'POST tax-packs/test-calculation': { category_id: 'standard', amount: 110 },
    'PUT tax-packs/overrides/:overrideId': { category_id: 'standard' },
    'POST tax-packs/overrides': { entity_type: 'product', entity_id: r.cake.id, category_id: 'standard' },

    'POST orders': { type: 'dine_in', table_id: r.freeTable.id, customer_id: r.customer.id, items },
    'POST orders/:id/items': { items },
    'PATCH orders/:id/schedule': { scheduled_for: `${TODAY}T19:00` },
    'PATCH orders/:id/status': { ...approval, status: 'cancelled', reason: 'Left' },
    'PATCH orders/:id/customer': { customer_id: r.customer.id },
    'PATCH orders/:id/discount': discount,
    'POST orders/:id/discount': discount,
    'PATCH orders/:id/items/:itemId/discount': discount,
    'POST orders/:id/items/:itemId/discount': discount,
    'PATCH orders/:id/items/:itemId/price': { price: 3.5, reason: 'Promised' },
    'PATCH orders/:orderId/items/:itemId/edit': {
      expected_edit_version: r.order.items[0].edit_version ?? 0,
      replacement: line(r.coffee, 3, { addons }),
    },
    'PATCH order-items/:id/status': { status: 'preparing' },
    'PATCH kds/items/:id/status': { status: 'preparing' },

    'POST bills/generate': { order_id: r.order.id },
    'POST bills/:id/split-check': { checks: r.billed.items.map(share) },
    'POST bills/:id/payment': { method: 'cash', amount: 50 },
    'POST bills/:id/payments': {
      payments: [
        { method: 'card', amount: 4 },
        { method: 'cash', amount: 50 },
      ],
    },
    'POST bills/:id/applyDiscount': { type: 'amount', value: 1 },
    'POST bills/:id/discount': { type: 'percentage', value: 10 },
    'PATCH bills/:id/charges': { charge_id: r.charge.id, waived: true },
    'POST bills/:id/print': { print_type: 'receipt' },
    'POST refunds': {
      ...approval,
      bill_id: r.paid.bill.id,
      order_item_id: r.paid.order.items[1].id,
      method: 'cash',
      restock: true,
    },
    'POST payment-methods': { name: 'Cheque' },
    'PUT payment-methods/:id': { name: 'Cheque' },
    'POST payment-methods/:id/merge': { target_type: 'card' },

    'POST cash-closures/movements': {
      business_date: TODAY,
      movement_type: 'pay_out',
      amount_cents: 100,
      reason: 'Milk',
    },
    'POST cash-closures/movements/:id/void': { reason: 'Twice' },
    'POST cash-closures': { business_date: '2026-03-08', opening_float_cents: 0, counted_cash_cents: 0 },
    'POST cash-sessions/open': { opening_float_cents: 0 },
    'POST cash-sessions/:id/close': { counted_cash_cents: 400, confirm_shortage: true },
    'POST reports/daily-sales/whatsapp': { phone_e164: PHONE },
    'POST reports/cash-closes/:id/whatsapp': { phone_e164: PHONE, body: 'Z 1' },

    'POST counters': { name: 'Back', role: 'ordering' },
    'PUT counters/:id': { name: 'Back' },
    'POST held-orders': {
      tableId: r.freeTable.id,
      items: [{ id: 'a', product: { id: r.tea.id, name: 'Tea', price: 3 }, quantity: 1, addons: [] }],
    },
    'POST tables': { number: 'T3' },
    'PUT tables/:id': { section: 'Window' },
    'PATCH tables/positions': { positions: [{ id: r.table.id, position_x: 10, position_y: 20 }] },
    'PATCH tables/floors/:name': { newName: 'Garden' },
    'POST tables/:id/move-order': { target_table_id: r.freeTable.id },
    'PATCH tables/:id/status': { status: 'reserved' },
    'POST kitchen-stations': { name: 'Grill', category_ids: [r.food.id] },
    'PUT kitchen-stations/:id': { name: 'Grill' },
    'PUT kitchen-stations/:id/users': { user_ids: [r.chef.id] },

    'POST printers': { name: 'Back', connection_type: 'network', ip_address: '127.0.0.1' },
    'PUT printers/:id': { name: 'Till' },
    'POST printers/print-kot': { orderId: r.order.id },
    'POST printers/print-bill': { billId: r.paid.bill.id },
    'POST printers/print-delivery-slip': { orderId: r.order.id },
    'POST printers/print-payment-ticket': { orderId: r.billed.id },
    'POST print-relay/jobs': { data: 'G0A=' },
    'POST print-relay/claim': { stationId: 'front', name: 'Front' },
    'POST print-templates': { name: 'Short', payload: TEMPLATE },
    'PUT print-templates/:id': { name: 'Short', payload: TEMPLATE },

    'POST customers': { name: 'Bakyt', phone: '+12125550188' },
    'PUT customers/:id': { name: 'Aida B.' },
    'POST customers/scan-code': { code: '2125550123', source: 'manual' },
    'POST customers/loyalty-import': {
      source: 'Paper',
      entries: [{ name: 'Anna', phone: '+12125550177', balance: 7 }],
      dry_run: false,
    },
    'POST customers/:id/stamps/adjust': { quantity: 2 },

    'PUT wallet-card': { url: 'https://cards.invalid', key: 'k'.repeat(40) },
    'POST whatsapp/settings': { filterGroups: false },
    'POST whatsapp/connect': { method: 'qr' },
    'POST whatsapp/send': { phone_e164: PHONE, body: 'Hello' },
    'PUT whatsapp/automation': { rules: [] },
    'POST whatsapp/automation/broadcast': { template_id: 'winback' },
    'POST whatsapp/blocklist': { phone_e164: PHONE },
    'POST diagnostics/event': { event_code: 'print.kot.failed', severity: 'error', message: 'Jam', metadata: {} },
    'POST support-ticket': ticket,
    'POST support-ticket/pre-login': ticket,
    'PUT support-remote/enabled': { enabled: false },
    'POST support-remote/pair': { code: 'ABCD1234' },
    'PUT support-snapshot/consent': { granted: false },

    'PUT settings/product-analytics': { level: 'off' },
    'POST settings/customer-display/tokens': { label: 'Door' },
    'POST settings/cloud/delete-data': pin,
    'POST settings/google-drive/restore': pin,
    'PUT settings/loyalty-signup': { keyword: 'card', enabled: true },
    'PUT settings/business': { business_name: 'Corner Bar' },
    'PUT settings/charges': { charges: [{ ...r.charge, order_types: ['takeaway'] }] },
    'PUT settings/offline-mode': { offline_mode: false },
    'PUT settings/:key': { value: 'Thank you' },
  };
}
