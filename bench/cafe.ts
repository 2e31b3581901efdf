/** The café that is measured, set up through the API: a menu with a recipe, stock and an add-on, tables, regulars. */
import { Client } from './client.ts';
import type { Server } from './processes.ts';

/**
 * Builds the shop that the measurements sell in, over HTTP and in the order that the ids require:
 * the store and its owner, then a signed-in client, then menu, tax, tables and regulars. The ids
 * that the server hands out are collected in a Cafe. They hold in each copy of the data folder
 * too, so one setup serves them all. Loyalty is not part of the setup; callers that want it switch
 * it on in their own copy.
 */
export const MASTER_PIN = '9731';
export const APPROVAL_PIN = '4826';
const OWNER = { email: 'owner@example.invalid', password: 'correct horse' };

const TABLES = 30;
const PLENTY = 1_000_000;
const REGULARS = ['Zofia Wren', 'Anna Vale', 'Анна Лис', 'فاطمة نور', '王 明'];

interface Created {
  id: string;
}

export interface Cafe {
  /** The three lines of every order. */
  readonly items: readonly object[];
  readonly tableIds: readonly string[];
  readonly regulars: readonly { id: string; name: string }[];
}

export async function setUpCafe(register: Server): Promise<Cafe> {
  // No token exists yet, so this goes out from a client without one. The owner it creates is the
  // one that signIn uses next.
  await new Client(Number(register.ports[0])).post('/api/auth/setup/initialize', {
    ...OWNER,
    name: 'Olive Owner',
    master_pin: MASTER_PIN,
    owner_approval_pin: APPROVAL_PIN,
    owner_approval_pin_confirmation: APPROVAL_PIN,
    terms_accepted: true,
    store_name: 'Corner Café',
    country: 'US',
    currency: 'USD',
    timezone: zoneWhereItIsNoon(),
    language: 'en',
    setup_profile: 'empty',
    service_model: 'finedine',
  });
  const owner = await signIn(register);
  // The automatic backup is measured separately, and must not run during another measurement.
  await owner.send('PUT', '/api/db-tools/local-backup', { enabled: false });
  const items = await createMenu(owner);
  await enableTax(owner);

  const tableIds = [];
  for (let number = 1; number <= TABLES; number++) {
    const { table } = await owner.post<{ table: Created }>('/api/tables', { number: `T${number}`, capacity: 4 });
    tableIds.push(table.id);
  }
  const regulars = [];
  for (const name of REGULARS) {
    const { customer } = await owner.post<{ customer: Created }>('/api/customers', { name });
    regulars.push({ id: customer.id, name });
  }
  return { items, tableIds, regulars };
}

/**
 * Logs in through a client without a token, then returns a second one that sends the token with
 * each request. Each call gives a client with a keep-alive agent of its own.
 */
export async function signIn(register: Server): Promise<Client> {
  const port = Number(register.ports[0]);
  const { access_token } = await new Client(port).post<{ access_token: string }>('/api/auth/login', OWNER);
  return new Client(port, access_token);
}

/** The business day then cannot end during the run, and its date is the UTC date. */
function zoneWhereItIsNoon(): string {
  // At 15:30 UTC this is 3 and the zone is Etc/GMT+3. The sign in these names is reversed, so that
  // zone is three hours behind UTC and has 12:30. At 09:30 UTC it is -3, which brings its own
  // minus sign and gives Etc/GMT-3. The range is -12 to 11, and these zones all exist.
  const hoursBehind = new Date().getUTCHours() - 12;
  return `Etc/GMT${hoursBehind < 0 ? '' : '+'}${hoursBehind}`;
}

async function createMenu(owner: Client): Promise<object[]> {
  const { category } = await owner.post<{ category: Created }>('/api/categories', { name: 'Menu' });
  const { addon_group } = await owner.post<{ addon_group: Created & { addons: Created[] } }>('/api/addon-groups', {
    name: 'Extras',
    addons: [{ name: 'Extra shot', price: 1 }],
  });
  const addProduct = async (fields: object) =>
    (await owner.post<{ product: Created }>('/api/products', { category_id: category.id, ...fields })).product;

  const latte = await addProduct({ name: 'Latte', price: 4.5, addon_group_ids: [addon_group.id] });
  const cake = await addProduct({ name: 'Cake', price: 5, track_inventory: true, stock_quantity: PLENTY });
  const sandwich = await addProduct({ name: 'Sandwich', price: 9.9 });
  // An order has two lattes with 18 g of beans each. At 36 g an order, this lasts for a million
  // orders, just as the cake stock does at one cake an order.
  const beans = { name: 'Beans', base_unit: 'g', stock_quantity: 36 * PLENTY };
  const { supply } = await owner.post<{ supply: Created }>('/api/supplies', beans);
  const recipe = { items: [{ supply_id: supply.id, quantity: 18, unit: 'g' }] };
  await owner.send('PUT', `/api/recipes/product/${latte.id}`, recipe);

  return [
    { product_id: latte.id, quantity: 2, addons: addon_group.addons.map(({ id }) => ({ id })) },
    { product_id: cake.id, quantity: 1 },
    { product_id: sandwich.id, quantity: 1 },
  ];
}

export async function enableLoyalty(owner: Client): Promise<void> {
  await owner.send('PUT', '/api/settings/loyalty', {
    loyalty_enabled: true,
    global_cashback_percent: 5,
    stamps_enabled: true,
  });
}

async function enableTax(owner: Client): Promise<void> {
  const tempId = 'standard';
  // The tempId ties the four default fields to the one category sent in the same request, so
  // products, packaging, delivery and service charge all point to the 10 percent VAT.
  await owner.post('/api/tax-packs/manual-config', {
    inclusive: false,
    categories: [{ label: 'Standard', tempId, components: [{ label: 'VAT', type: 'percent', value: 10 }] }],
    defaultProductCategoryTempId: tempId,
    packagingCategoryTempId: tempId,
    deliveryCategoryTempId: tempId,
    serviceChargeCategoryTempId: tempId,
  });
}
