import { createCanvas, loadImage } from '@napi-rs/canvas';
import qrcode from 'qrcode';
import { describe, expect, it } from 'vitest';
import { sql } from '../../src/db/sql.ts';
import { getScanSummary } from '../../src/shop/customers/scans.ts';
import { clock } from '../support/clock.ts';
import { enableStampCard, giveBonus, giveStamps } from '../support/customers.ts';
import { addProduct } from '../support/menu.ts';
import { rowsOf } from '../support/rows.ts';
import { useShop } from '../support/shop.ts';
import { BISHKEK, storeBill, storeCustomer, storeOrder } from './fixtures.ts';

const CARD = '9912345676';

const shop = useShop({
  setup: BISHKEK,
  async prepare() {
    storeCustomer('start', '+996555700111', { name: 'anna' });
    storeCustomer('middle', '+996705551234', { name: 'Bek', email: 'ann@example.invalid' });
    storeCustomer('tail', '+996700120555', { name: 'Чынара', tag_counts: '{"vegan":2}' });
    storeCustomer('holder', '', { name: 'Zarina', loyalty_code: CARD, birthday: '1992-03-15' });
    storeCustomer('lookalike', `+91${CARD}`, { name: '=Hanna, "H"' });
    storeCustomer('deleted', '+996777000555', { is_active: 0, loyalty_code: '9900000002' });
  },
});

const ids = (rows: { id: string }[]) => rows.map((row) => row.id);
const list = (query: string) => shop.owner.get(`/api/customers?${query}`).ok();
const quickSearch = (text: string) => shop.owner.get(`/api/customers-search?q=${encodeURIComponent(text)}`).ok();

describe('search', () => {
  it.each([
    ['555', ['tail', 'start']],
    ['0555', ['tail', 'start']],
    ['55', ['tail']],
    ['0700120555', ['tail']],
    ['555 12', ['middle']],
    ['99 1234-5676', ['holder', 'lookalike']],
  ])('finds %j, best match first, in the list and at the till', async (text, expected) => {
    expect(ids((await list(`search=${encodeURIComponent(text)}`)).data)).toEqual(expected);
    expect(ids(await quickSearch(text))).toEqual(expected);
  });

  it('finds names and addresses', async () => {
    expect(ids((await list(`search=${encodeURIComponent('чЫн')}`)).data)).toEqual(['tail']);
    expect((await list('search=%20')).total).toBe(5);
    expect(ids(await quickSearch('ann'))).toEqual(['start', 'lookalike', 'middle']);
    expect(await quickSearch('Чын')).toMatchObject([{ tag_counts: { vegan: 2 }, wallet_balance: 0 }]);
    expect(await quickSearch(' a ')).toEqual([]);
  });

  it('looks up one active customer by phone', async () => {
    const lookUp = async (phone: string) => (await shop.owner.get(`/api/crm/lookup?phone=${phone}`)).body;
    expect(await lookUp('0700120555')).toMatchObject({ found: true, customer: { id: 'tail' } });
    for (const phone of ['0777000555', 'abc']) expect(await lookUp(phone)).toEqual({ found: false, customer: null });
    expect(await lookUp('')).toEqual({ error: 'Phone number required' });
  });

  it('finds a customer whose number was stored as a national one because its plus sign was missing', async () => {
    sql("UPDATE settings SET value = 'DE' WHERE key = 'country'").run();
    storeCustomer('regular', '+494915112345678');
    for (const phone of ['4915112345678', '0151 12345678']) {
      expect(await shop.owner.get(`/api/crm/lookup?phone=${phone}`).ok()).toMatchObject({ found: true });
      expect((await shop.owner.post('/api/customers', { name: 'Regular', phone })).status).toBe(409);
    }
  });
});

describe('list and export', () => {
  async function trade() {
    storeOrder({ customer_id: 'tail', total: 10, created_at: '2026-03-01 09:00:00' });
    storeOrder({ customer_id: 'tail', total: 2.5, created_at: '2026-03-02 09:00:00', status: 'pending' });
    storeOrder({ customer_id: 'tail', total: 99, status: 'cancelled' });
    storeOrder({ customer_id: 'middle', total: 50 });
    await giveBonus(shop.owner, { name: 'anna', phone: '+996555700111' }, 7.5);
    await giveStamps(shop.owner, { id: 'tail' }, 9);
  }

  it('sorts by each figure and pages', async () => {
    await trade();
    const leaders = {
      name: 'tail',
      phone: 'middle',
      visits: 'tail',
      spent: 'middle',
      loyalty: 'start',
      last_visit: 'middle',
    };
    for (const [sort, id] of Object.entries(leaders)) {
      expect(ids((await list(`sort=${sort}&order=desc&per_page=1`)).data), sort).toEqual([id]);
    }
    expect(await list('sort=constructor&per_page=2&page=3')).toMatchObject({
      stamp_card: { enabled: false, stamps_per_reward: 5 },
      total: 5,
      has_more: false,
      data: [
        {
          id: 'tail',
          visits_count: 2,
          total_spent: 12.5,
          last_visit_at: '2026-03-02 09:00:00',
          wallet_balance: 0,
          stamps_balance: 9,
          stamps_progress: 4,
          stamps_rewards_available: 1,
        },
      ],
    });
    expect(await list('per_page=1000&page=9007199254740991')).toMatchObject({ per_page: 500, data: [] });
    for (const query of ['page=0', 'page=1.5', 'page=', 'page=1&page=2', 'per_page=0']) {
      expect((await shop.owner.get(`/api/customers?${query}`)).status, query).toBe(400);
    }
  });

  it('exports a file that spreadsheets read safely, to the owner only', async () => {
    await trade();
    await enableStampCard(shop.owner);
    for (const total of [0.7, 0.1]) storeOrder({ customer_id: 'tail', total, created_at: '2026-03-02 20:00:00' });
    const { headers, body } = await shop.owner.get('/api/customers/export.csv');
    expect(headers.get('content-type')).toBe('text/csv; charset=utf-8');
    expect(headers.get('content-disposition')).toBe('attachment; filename="customers-2026-03-10.csv"');
    const at = '2026-03-10 18:00:00';
    expect(body.split('\r\n')).toEqual([
      '\uFEFFName,Phone,Birthday,Visits,Last visit,Total spent,Stamps,Gifts ready,Card number,Created',
      `"'=Hanna, ""H""",'+919912345676,,0,,0,0,0,,${at}`,
      `anna,'+996555700111,,0,,0,0,0,,${at}`,
      `Bek,'+996705551234,,1,${at},50,0,0,,${at}`,
      `Zarina,,1992-03-15,0,,0,0,0,${CARD},${at}`,
      `Чынара,'+996700120555,,4,2026-03-03 02:00:00,13.3,9,1,,${at}`,
      '',
    ]);
    expect(await shop.owner.get('/api/customers/export.csv?lang=en').ok()).toContain('Last Visit,Total Spent');
    expect((await (await shop.as('manager')).get('/api/customers/export.csv')).status).toBe(403);
  });

  it('ranks what a customer bought over the sales that stand', async () => {
    const tea = { product_id: (await addProduct(shop.owner, { name: 'Tea' })).id };
    const customer_id = 'tail';
    storeOrder({ customer_id }, { ...tea, quantity: 1 }, { quantity: 2 }, { quantity: 9, status: 'voided' });
    storeBill(storeOrder({ customer_id }, tea).id, { payment_status: 'partially_refunded' });
    storeBill(storeOrder({ customer_id }, { quantity: 9 }).id, { payment_status: 'refunded' });
    storeOrder({ customer_id, status: 'ready' }, { quantity: 9 });
    expect((await shop.owner.get('/api/customers/tail/top-items').ok()).items).toEqual([
      { ...tea, product_name: 'Tea', total_quantity: 2, order_count: 2, available: true },
      { product_id: 'gone', product_name: 'Mocha', total_quantity: 2, order_count: 1, available: false },
    ]);
    expect((await shop.owner.get('/api/customers/tail').ok()).customer.recentOrders).toHaveLength(4);
  });
});

describe('cards', () => {
  it('assigns a number on first use, and draws that number', async () => {
    const { code, qr } = await shop.owner.get('/api/customers/tail/card').ok();
    expect((await shop.owner.get('/api/customers/tail/card').ok()).code).toBe(code);
    expect((await shop.owner.get('/api/customers/nobody/card')).status).toBe(404);

    const picture = await loadImage(qr);
    const context = createCanvas(480, 480).getContext('2d');
    context.drawImage(picture, 0, 0);
    const { size, data } = qrcode.create(code, { errorCorrectionLevel: 'M' }).modules;
    const centre = (module: number) => Math.floor(((module + 2.5) * 480) / (size + 4));
    const isDark = (index: number) =>
      Number(context.getImageData(centre(index % size), centre(Math.floor(index / size)), 1, 1).data[0] === 0);
    expect(picture.width).toBe(480);
    expect(Array.from(data, (_, index) => isDark(index))).toEqual([...data]);
  });

  it('identifies a guest by the card, and counts one scan a visit', async () => {
    const scan = (body: object) => shop.owner.post('/api/customers/scan-code', body);
    for (const seconds of [0, 120, 1]) {
      clock.advance({ seconds });
      expect((await scan({ code: '99 1234 5676', source: 'manual' }).ok()).customer.id).toBe('holder');
    }
    expect(rowsOf('customer_scans').map((row) => row.created_at)).toEqual([
      '2026-03-10 12:00:00',
      '2026-03-10 12:02:01',
    ]);
    expect(getScanSummary('2026-03-10 12:00:00', '2026-03-10 12:02:01')).toEqual({ scans: 1, customersScanned: 1 });

    expect(await scan({ code: Number(CARD) })).toMatchObject({ status: 400, body: { code: 'CARD_CODE_INVALID' } });
    expect(await scan({ code: '9900000002' })).toMatchObject({ status: 404, body: { code: 'CARD_NOT_FOUND' } });
    expect((await scan({ code: CARD, source: 'camera' })).body.error).toBe('source must be scanner or manual');
  });
});
