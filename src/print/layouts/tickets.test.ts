import { describe, expect, it } from 'vitest';
import { SAMPLE_ITEMS, SAMPLE_ORDER } from '../../../tests/support/print-samples.ts';
import { printOnPaper } from '../../../tests/support/thermal-paper.ts';
import { GENERIC_THERMAL_CAPABILITIES } from '../escpos/capabilities.ts';
import { resolvePrinterContext } from '../escpos/profiles.ts';
import { renderDeliverySlipViaDocument } from './delivery-slip.ts';
import { renderKotViaDocument } from './kitchen-ticket.ts';
import { renderMenuViaDocument } from './menu.ts';
import { buildMenuDocument, type MenuOptions } from './menu-document.ts';

const paperOf = ({ data }: { data: Buffer }) => printOnPaper(data).text.join('\n');
const options = { columns: 32, timezone: 'UTC', currency: 'USD' };

describe('the kitchen ticket', () => {
  it('prints the pending items, with the whole of every instruction', () => {
    const order = { ...SAMPLE_ORDER, special_instructions: ' ', notes: 'Birthday table, bring the candles' };
    const allergy = {
      product_name: 'Toast',
      quantity: 0.5,
      special_instructions: 'No butter please, the guest has a nut allergy',
    };
    expect(paperOf(renderKotViaDocument(order, [...SAMPLE_ITEMS, allergy], '厨房', options))).toBe(`KITCHEN ORDER TICKET

Station: [UNSUPPORTED]
Order #ORD-7
Table: T4
Type: Dine in
Time: 3:05:06 PM

!! Note: Birthday table,
   bring the candles
================================

2x  Latte (Large) [L1]
  + Shot x2
  + Oat milk
  >> Extra hot
0.5x  Toast
  >> No butter please, the guest
     has a nut allergy

================================`);
  });

  it('tells two sizes of a long dish apart', () => {
    const dish = { product_name: 'Iced caramel macchiato with oat milk', quantity: 1 };
    const items = ['Small', 'Large'].map((name) => ({ ...dish, variant_selection: { name } }));
    expect(paperOf(renderKotViaDocument(SAMPLE_ORDER, items, 'Bar', resolvePrinterContext({})))).toContain(`
1x  Iced caramel macchiato with oat milk
(Small)
1x  Iced caramel macchiato with oat milk
(Large)
`);
  });

  it('tells two kinds of an add-on apart in extra-large text', () => {
    const printer = resolvePrinterContext({ paper_width: '58mm', text_size: 'extra_large' });
    const addons = [{ name: 'Extra shot decaf' }, { name: 'Extra shot regular', quantity: 2 }];
    const items = [{ product_name: 'Latte', quantity: 1, addons }];
    expect(paperOf(renderKotViaDocument(SAMPLE_ORDER, items, 'Bar', printer))).toContain(`
1x  Latte
  + Extra shot
    decaf
  + Extra shot
    regular x2
`);
  });

  it('cuts neither an Arabic dish nor a number on a printer that shapes Arabic', () => {
    const order = { ...SAMPLE_ORDER, order_number: 'INV-20261226-0001', table: { name: 'الحديقة العلوية 14' } };
    const dish = { product_name: 'قهوة مثلجة بالكراميل والحليب', quantity: 1 };
    const items = ['صغير', 'كبير'].map((name) => ({ ...dish, variant_selection: { name } }));
    const printer = resolvePrinterContext({ paper_width: 'cols-32', text_size: 'extra_large' }, true);
    const ticket = renderKotViaDocument(order, items, 'Bar', { ...printer, language: 'ar', arabicShaping: true });
    expect(printOnPaper(ticket.data).text).toEqual(
      expect.arrayContaining(['طلب رقم INV-20261226-0001', 'الطاولة: الحديقة العلوية 14', '(صغير)', '(كبير)']),
    );
  });

  it('keeps an unprintable name for a printer that can draw it', () => {
    const { lines, rasterGroups } = renderKotViaDocument(SAMPLE_ORDER, SAMPLE_ITEMS, '厨房', resolvePrinterContext({}));
    expect(lines).toContain('Station: 厨房');
    expect(rasterGroups).toMatchObject([
      { groupId: 'kot-header', lineIndex: 1, lineCount: 7 },
      {
        groupId: 'kot-items-row-0',
        sourceLines: ['2x  Latte (Large) [L1]', '  + Shot x2', '  + Oat milk', '  >> Extra hot'],
      },
    ]);
  });
});

describe('the delivery slip', () => {
  const order = { ...SAMPLE_ORDER, type: 'delivery', delivery_note: 'Ring twice', expected_payment_method: 'cash' };
  const contact = { name: 'Ann', phone: '555 0001', address: '14 Long Harbour Road' };
  const slip = (changes: object) =>
    renderDeliverySlipViaDocument({ ...order, ...changes }, SAMPLE_ITEMS, contact, options);

  it('tells the courier where to go and what to collect', () => {
    expect(paperOf(slip({}))).toBe(`DELIVERY SLIP

Order #ORD-7
Type: Delivery
Time: 3:05:06 PM
================================

Ann
555 0001
Delivery address: 14 Long
Harbour Road
Delivery note: Ring twice

TO COLLECT: $20.90 (Cash on
Delivery)
--------------------------------
2x  Latte (Large) [L1]
  + Shot x2
  + Oat milk
  >> Extra hot
1x  Bagel

================================`);
  });

  it.each([
    [{ bill: { payment_status: 'paid', payment_method: 'card' } }, 'PAID: Card (Total: $20.90)\nAmount Due: $0.00\n-'],
    [{ bills: [{ payment_status: 'refunded' }] }, '\n\nREFUNDED\nAmount Due: $0.00\n-'],
    [{ delivery_address: 'x'.repeat(301) }, 'x\n... 1 more characters not shown,\ncheck the order'],
  ])('shows %j', (changes, text) => expect(paperOf(slip(changes))).toContain(text));

  it('never wraps inside an amount whose digits are grouped by blanks', () => {
    const narrow = {
      ...options,
      capabilities: GENERIC_THERMAL_CAPABILITIES,
      columns: 16,
      locale: 'fr-FR',
      currency: 'EUR',
    };
    const printed = renderDeliverySlipViaDocument({ ...order, total: 1212.5 }, [], contact, narrow);
    expect(paperOf(printed)).toContain('TO COLLECT:\n1 212,50 EUR\n');
  });

  it('is refused when the payment cannot print', () => {
    expect(slip({ bill: { payment_status: 'paid', payment_method: 'Мир' } }).data).toHaveLength(0);
  });
});

describe('the menu', () => {
  const product = {
    categoryId: 'hot',
    price: 3,
    isActive: true,
    trackInventory: false,
    stockQuantity: 0,
    sortOrder: 0,
  };
  const categories = [
    { id: 'hot', name: 'Hot', isActive: true, sortOrder: 2 },
    { id: 'old', name: 'Old', isActive: false, sortOrder: 1 },
  ];
  const products = [
    {
      ...product,
      name: 'Tea',
      description: 'Loose leaf',
      modifiers: [{ name: 'Milk', options: [{ name: 'Oat', price: 0.5 }] }],
    },
    { ...product, name: 'Flat white with wildflower honey' },
    { ...product, name: 'Water', categoryId: null },
    { ...product, name: 'Retired', isActive: false },
    { ...product, name: 'Sold out', trackInventory: true },
    { ...product, name: 'Hidden', categoryId: 'old' },
    { ...product, name: 'Orphan', categoryId: 'gone' },
  ];
  const menu = (switches: Partial<MenuOptions>) =>
    buildMenuDocument(categories, products, {
      businessName: 'Blue Cup',
      printedAt: '3:05\u202FPM',
      baseDirection: 'ltr',
      formatPrice: (price) => `${price.toFixed(2)}\u00A0€`,
      ...switches,
    });

  it('leads to whole prices on a printer without the currency sign', () => {
    expect(
      paperOf(renderMenuViaDocument(menu({ includeDescriptions: true, includeModifiers: true }), options)),
    ).toBe(`Blue Cup
Menu
3:05 PM

--- Hot ---
Flat white with.........3.00 EUR
  wildflower honey
Tea.....................3.00 EUR
  Loose leaf
  Milk: Oat (0.50 EUR)

Water...................3.00 EUR

Total items: 3
Powered by Harbrin`);
  });

  it('takes in what each switch allows', () => {
    const { sections } = menu({ includeInactive: true, includeOutOfStock: true, includeHidden: true });
    expect(
      sections.map(({ name, products }) => [name?.text, ...products.map((row) => row.name.text.slice(0, 4))]),
    ).toEqual([
      ['Old', 'Hidd'],
      ['Hot', 'Flat', 'Reti', 'Sold', 'Tea'],
      [undefined, 'Orph', 'Wate'],
    ]);
  });
});
