/*
 * Covers the settings routes that take a whole group of fields, such as business, tax or discount.
 * One table of faulty bodies drives the refusals and a second one the normalised saves; both send
 * their requests through `changesBy`, so they check the table as well as the reply. Other cases
 * follow rules that link fields, such as a country with its formats or a number series with its
 * date. The rest read damaged values, written past the routes with `upsertSettings`, and check
 * access by role.
 */
import { describe, expect, it } from 'vitest';
import type { UserPermissionOverrideRow } from '../../src/db/rows/staff.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { insertRow } from '../../src/db/sql.ts';
import { now } from '../../src/db/timestamps.ts';
import { getRegionalSnapshot } from '../../src/shop/settings/regional.ts';
import { saveBusinessSettings, saveTaxSettings, type TaxIdRules } from '../../src/shop/settings/store-profile.ts';
import { useShop } from '../support/shop.ts';
import { changesBy, storedSettings } from './stored-settings.ts';

const shop = useShop();
const get = (path: string) => shop.owner.get(`/api/settings/${path}`).ok();
const put = (path: string, body: unknown) => shop.owner.put(`/api/settings/${path}`, body);

const POLICY = { primary: { mode: 'inherit' }, additional: [] };
const PRINTING = {
  printer_trim_decimals: true,
  bill_show_name: false,
  bill_show_address: true,
  bill_show_phone: true,
  bill_show_tax_id: true,
  bill_show_tax_breakdown: true,
  bill_show_customer_name: true,
  bill_show_customer_phone: true,
  bill_show_table_number: true,
  bill_delivery_show_customer_phone_always: true,
  bill_language_policy: POLICY,
  kot_language_policy: JSON.stringify(POLICY),
};
/**
 * The capital in the id and the price as text are there to be normalised: this is stored as id
 * 'bag' with the value 0.5, and two copies of it collide as 'bag'.
 */
const CHARGE = {
  id: 'Bag',
  name: 'Bag',
  type: 'fixed',
  value: '0.5',
  calculation_basis: 'net',
  order_types: ['takeaway'],
};
/**
 * Stricter than the route for a single key: that one takes 'us' and stores 'US', while a
 * lower-case 'de' in this body is refused.
 */
const BAD_LOCATION = 'Invalid timezone, currency, or country';
/**
 * The start has to fall before noon, so 12:00 is just out of range. 5:30 fails for lack of a
 * leading zero, while spaces around 05:30 are trimmed.
 */
const BAD_DAY_START = 'Invalid business_day_start_time format (must be HH:mm between 00:00 and 11:59)';
/**
 * The limit of six counts the entries as sent: seven fives are refused, although repeats are
 * dropped when a list is saved.
 */
const BAD_QUICK = 'discount_quick_percentages must be up to 6 whole numbers between 1 and 100';

/** For each route a good body, and the faults that must each keep all of it from being saved. */
const FAULTS: Record<string, [good: object, faults: [fault: object, error: string][]]> = {
  business: [
    { business_name: 'Renamed' },
    [
      [{ receipt_logo: null, timezone: '' }, 'receipt_logo must be a string'],
      [{ receipt_logo: 'data:image/'.padEnd(250_001, 'a') }, 'receipt_logo exceeds maximum size (250 KB)'],
      [{ receipt_logo: 'https://example.invalid/logo' }, 'receipt_logo must be a valid data URI'],
      [{ receipt_logo_raster: '{}' }, 'receipt_logo_raster must contain valid raster data'],
      [{ timezone: '' }, BAD_LOCATION],
      [{ currency: null }, BAD_LOCATION],
      [{ country: 'de' }, BAD_LOCATION],
      [{ country: 'ZZ' }, BAD_LOCATION],
      [{ business_day_start_time: '12:00', currency: 'EUR' }, BAD_DAY_START],
      [{ business_day_start_time: '5:30' }, BAD_DAY_START],
      [{ country: 'DE', number_digits: 'latin' }, 'Invalid number_digits for country DE'],
      [
        { business_phone: 'call us' },
        'Invalid phone number format. Please provide a valid phone number with optional country code.',
      ],
    ],
  ],
  tax: [
    { tax_scheme: 'composition' },
    [
      [{ country: 'ZZ' }, 'Invalid country'],
      [{ country: null }, 'Invalid country'],
    ],
  ],
  loyalty: [
    { loyalty_enabled: 'changed' },
    [
      [{ welcome_bonus: 2.5, stamps_enabled: 1 }, 'welcome_bonus must be a whole number from 0 to 1000000'],
      [{ stamps_enabled: 'true' }, 'stamps_enabled must be a boolean'],
      [{ stamps_reward_every: 1 }, 'stamps_reward_every must be a whole number from 2 to 50'],
      [{ stamps_category_ids: [''] }, 'stamps_category_ids must be a list of ids'],
      [{ stamps_category_ids: Array(501).fill(1) }, 'stamps_category_ids must be a list of ids'],
      [{ global_cashback_percent: '5' }, 'Global cashback percent must be a number between 0 and 100'],
    ],
  ],
  discount: [
    { discount_requires_approval: true },
    [
      [{ discount_max_percentage: 0 }, 'discount_max_percentage must be a number between 1 and 100'],
      [{ discount_max_amount: null }, 'discount_max_amount must be a number between 0 and 999999'],
      [{ discount_max_amount: '0x10' }, 'discount_max_amount must be a number between 0 and 999999'],
      [{ discount_mode: 'free' }, 'discount_mode must be "percentage", "flat", "both", or "none"'],
      [{ discount_quick_percentages: [12.5] }, BAD_QUICK],
      [{ discount_quick_percentages: '5,5,5,5,5,5,5' }, BAD_QUICK],
    ],
  ],
  'order-numbering': [
    { order_number_reset_daily: false },
    [
      [{ order_number_prefix: 'A-B' }, 'order_number_prefix must be up to 12 letters and numbers only'],
      [{ invoice_number_prefix: 'A'.repeat(13) }, 'invoice_number_prefix must be up to 12 letters and numbers only'],
      [
        { invoice_number_reset_period: 'weekly' },
        'invoice_number_reset_period must be one of never, daily, monthly, financial_year',
      ],
      [
        { invoice_financial_year_start_month: '4.5' },
        'invoice_financial_year_start_month must be a whole number between 1 and 12',
      ],
      [
        { invoice_financial_year_start_day: null },
        'invoice_financial_year_start_day must be a whole number between 1 and 31',
      ],
    ],
  ],
  charges: [
    {},
    [
      [{ charges: [CHARGE, CHARGE] }, 'Duplicate charge id: bag'],
      [{}, 'Charges must be an array'],
    ],
  ],
  printing: [
    PRINTING,
    [
      [{ receipt_logo: '' }, 'Unknown printing setting: receipt_logo'],
      [{ bill_show_phone: undefined }, 'bill_show_phone must be a boolean'],
      [{ auto_print_kot: 'true' }, 'auto_print_kot must be a boolean'],
      [{ kot_language_policy: undefined }, 'Invalid kot_language_policy: policy must be a JSON object'],
      [{ cash_drawer_pulse_enabled: true }, 'Cash drawer settings must be provided together'],
      [
        { cash_drawer_pulse_enabled: true, cash_drawer_pulse_methods: ['cash', ' '] },
        'cash_drawer_pulse_methods must be a non-empty string array',
      ],
    ],
  ],
  'pos-preferences': [
    { customer_mandatory: true },
    [
      [{ constructor: true }, 'Unknown POS preference: constructor'],
      [{ show_product_images: 'no' }, 'show_product_images must be a boolean'],
      [{ customer_mandatory: undefined }, 'No POS preferences supplied'],
    ],
  ],
  kds: [{}, [[{ kds_default_view: 'list' }, 'kds_default_view must be "tabs" or "kanban"']]],
};

// Where the good body is not empty, a route that wrote field by field would leave part of it
// behind in `changed`. Bodies with two faults also fix the order of the checks: a null logo is
// reported before an empty timezone, and a bad start of day before the currency change that would
// answer 409.
it.each(Object.entries(FAULTS))('PUT /%s saves nothing of a body with one bad field', async (path, [good, faults]) => {
  for (const [fault, error] of faults) {
    // The fault is spread last and so replaces a good field of the same name; an undefined one
    // leaves the route without that field.
    const { reply, changed } = await changesBy(() => put(path, { ...good, ...fault }));
    expect({ status: reply.status, body: reply.body, changed }).toEqual({ status: 400, body: { error }, changed: {} });
  }
});

// Each row is route, body and the expected changes under their stored keys, which can differ from
// the field names. The handle is trimmed before it is cut, so a space and 101 letters leave 100.
// Ids are compared as text, which makes '7' and 7 one entry. '50, 5,,5' loses its gap and its
// repeat and is sorted to '5,50'.
it.each([
  ['business', { business_day_start_time: ' 05:30 ' }, { business_day_start_time: '05:30' }],
  ['business', { instagram_handle: ` ${'a'.repeat(101)}` }, { instagram_handle: 'a'.repeat(100) }],
  ['business', { bill_show_logo: 'Yes', country: 'US', currency: ' usd' }, { bill_show_logo: 'true' }],
  ['tax', { country: 'KG' }, { country: 'KG' }],
  ['loyalty', { stamps_category_ids: ['7', 7, '12'] }, { loyalty_stamps_category_ids: '["7","12"]' }],
  ['loyalty', { global_cashback_percent: 5.5 }, { global_cashback_percent: '5.5' }],
  ['discount', { discount_quick_percentages: '50, 5,,5' }, { discount_quick_percentages: '5,50' }],
  ['discount', {}, {}],
  ['order-numbering', { order_number_prefix: '' }, { order_number_prefix: '' }],
  ['kds', { kds_default_view: 'kanban' }, { kds_default_view: 'kanban' }],
  ['pos-preferences', { show_product_images: false }, { pos_show_product_images: 'false' }],
])('PUT /%s with %j changes only %j', async (path, body, expected) => {
  // Stored beforehand so that a save that fills in these regional values does not count as a
  // change. The approval switch is on for the empty discount body: it would show up as changed if
  // a missing field were taken as false.
  upsertSettings({
    discount_requires_approval: true,
    currency_display: 'rial',
    number_digits: 'locale',
    calendar: 'locale',
  });
  const { reply, changed } = await changesBy(() => put(path, body).ok());
  expect(changed).toEqual(expected);
  expect(await get(path)).toEqual(reply);
});

describe('the business profile', () => {
  it('follows a change of country with its formats, and drops the preferences it does not offer', async () => {
    await put('business', { country: 'IR', currency_display: 'toman', calendar: 'persian' }).ok();
    expect(getRegionalSnapshot().preferences).toEqual({
      currencyDisplay: 'toman',
      digits: 'locale',
      calendar: 'persian',
    });

    // The phone is read by the rules of the new country: 030 901820 loses its leading zero and
    // gets +49. The currency stays USD, and just its formatting follows the country.
    const { changed } = await changesBy(() => put('business', { country: 'DE', business_phone: '030 901820' }).ok());
    expect(changed).toMatchObject({ currency_display: 'rial', calendar: 'locale', business_phone: '+4930901820' });
    expect(getRegionalSnapshot()).toMatchObject({ currency: 'USD', currencyPosition: 'suffix', decimalSeparator: ',' });
  });

  it('records that the owner confirmed the country only when they chose or changed it', async () => {
    // Clears the stamp before each save, so a non-empty one was written by this very request. The
    // shop is in the US at first, which makes 'US' no change and 'CA' one.
    const confirms = async (body: object) => {
      upsertSettings({ country_confirmed_at: '' });
      await put('business', body).ok();
      return storedSettings().country_confirmed_at !== '';
    };
    expect(await confirms({ country: 'US' })).toBe(false);
    expect(await confirms({ country_selected: true })).toBe(true);
    expect(await confirms({ country: 'CA' })).toBe(true);
  });

  it('derives the stored symbol from the currency and the new country', async () => {
    // Written directly, because the routes answer a new currency with 409.
    upsertSettings({ currency: 'KGS' });
    await put('tax', { country: 'KG' }).ok();
    // The same currency shows as 'сом' for KG and as its code for the US. The first save goes
    // through the tax route and the second through business, so both derive the symbol.
    expect(storedSettings().currency_symbol).toBe('сом');
    await put('business', { country: 'US' }).ok();
    expect(storedSettings().currency_symbol).toBe('KGS');
  });

  it('checks the tax number against the format of the country that is being saved', () => {
    const format = { pattern: '^DE', description: 'starts with DE' };
    // Rules made up for this case: they reject every number for DE and accept it elsewhere, so the
    // outcome shows which country was asked about.
    const taxIds: TaxIdRules = {
      resolveTaxIdFormat: (country) => (country === 'DE' ? format : null),
      validateTaxRegistrationNumber: (country) => ({ valid: country !== 'DE', format }),
    };
    const refusal = expect.objectContaining({
      message: 'Tax ID does not match the expected DE format: starts with DE',
      fields: { tax_id_format: format },
    });
    for (const save of [saveBusinessSettings, saveTaxSettings]) {
      expect(() => save({ country: 'DE', tax_registration_number: 123 }, taxIds)).toThrow(refusal);
      // No country in the body, so the stored one counts. This would be refused as well had the
      // failed save left DE behind.
      expect(save({ tax_registration_number: 123 }, taxIds)).toMatchObject({ tax_registration_number: '123' });
    }
  });

  it('sends a change of currency to the reset', async () => {
    expect(await put('business', { currency: 'eur' })).toMatchObject({
      status: 409,
      body: { error: 'currency_change_requires_reset', current_currency: 'USD', requested_currency: 'EUR' },
    });
  });
});

it('keeps the date in a number series that restarts, also after it stops restarting', async () => {
  // Neither field touches the reset, so both series still restart, and a number without its date
  // or period would come round again. That is why false and 'no' are overruled.
  const restarting = { order_number_include_date: false, invoice_number_include_period: 'no' };
  expect(await put('order-numbering', restarting).ok()).toMatchObject({
    order_number_include_date: true,
    invoice_number_include_period: true,
  });
  // Once nothing restarts, the invoice field is taken as sent. The order field is not in this body
  // and stays true: turning the restart off does not bring back the earlier false.
  const running = { order_number_reset_daily: false, invoice_number_reset_period: 'never' };
  expect(await put('order-numbering', { ...running, invoice_number_include_period: false }).ok()).toMatchObject({
    order_number_include_date: true,
    invoice_number_include_period: false,
  });
});

it('reads damaged stored values as their defaults', async () => {
  upsertSettings({
    invoice_number_reset_period: 'weekly',
    invoice_financial_year_start_month: '13',
    loyalty_stamps_reward_every: '1',
    loyalty_stamps_category_ids: '{',
    discount_max_amount: 'lots',
    discount_quick_percentages: '10, ten,200,10',
    pos_item_sort: 'price_desc',
    pos_category_sort: 'price_desc',
    pos_customer_mandatory: '1',
    custom_charges: '[1]',
  });
  expect(await get('order-numbering')).toMatchObject({
    invoice_number_reset_period: 'daily',
    invoice_financial_year_start_month: 4,
  });
  expect(await get('loyalty')).toMatchObject({ stamps_reward_every: 6, stamps_category_ids: [] });
  // Reading drops what is no number or is over 100 but keeps repeats, so both tens remain; repeats
  // are removed on saving.
  expect(await get('discount')).toMatchObject({ discount_max_amount: null, discount_quick_percentages: [10, 10] });
  // `price_desc` is a valid order for items but not for categories, so the same text is kept in
  // one and replaced in the other.
  expect(await get('pos-sort')).toEqual({ category_sort: 'saved', item_sort: 'price_desc' });
  expect((await get('pos-preferences')).customer_mandatory).toBeNull();
  expect(await get('charges')).toEqual({ charges: [] });
});

it('takes the charges as a bare list or under their name', async () => {
  const saved = await put('charges', [CHARGE]).ok();
  expect(saved.charges).toMatchObject([{ id: 'bag', value: 0.5, is_active: true }]);
  expect(await put('charges', { charges: [CHARGE] }).ok()).toEqual(saved);
  expect(await get('charges')).toEqual(saved);
});

it('saves the printing screen as a batch and leaves the optional switches it lacks alone', async () => {
  // Absent from the body below, so it has to be still on afterwards and missing from the reply.
  upsertSettings({ auto_print_kot: true });
  // The drawer's two fields go together, as one alone is refused. An empty list of methods is
  // accepted, while one with a blank entry is not.
  const body = { ...PRINTING, cash_drawer_pulse_enabled: true, cash_drawer_pulse_methods: [] };
  const { settings } = await put('printing', body).ok();

  expect(Object.keys(settings)).toEqual(Object.keys(body));
  expect(settings).toMatchObject({ bill_show_name: 'false', cash_drawer_pulse_methods: '[]' });
  expect(JSON.parse(settings.bill_language_policy)).toEqual(POLICY);
  expect(storedSettings()).toMatchObject({ ...settings, auto_print_kot: 'true' });
});

it('offers the built-in bill templates to a new shop', async () => {
  expect(await get('bill-templates')).toEqual({ core: ['classic', 'compact'], plugins: [], merchant: [] });
});

it('lets the till read what it needs without the right to see the settings', async () => {
  const cashier = await shop.as('cashier');
  // Denies the permission to this one user explicitly, so the reads that still succeed cannot rest
  // on it.
  insertRow<UserPermissionOverrideRow>('user_permission_overrides', {
    user_id: cashier.id,
    permission_id: 'settings.view',
    effect: 'deny',
    updated_by: shop.owner.id,
    created_at: now(),
    updated_at: now(),
  });

  // The last two go through the single-key route, which is open key by key: `theme_mode` below
  // uses it too and is refused.
  for (const path of [
    'business',
    'pos-sort',
    'pos-preferences',
    'charges',
    'orders_layout',
    'card_transaction_id_required',
  ]) {
    await cashier.get(`/api/settings/${path}`).ok();
  }
  for (const path of ['', 'tax', 'kds', 'loyalty', 'discount', 'order-numbering', 'offline-mode', 'theme_mode']) {
    expect((await cashier.get(`/api/settings/${path}`)).status, path).toBe(403);
  }
  // The empty body would earn a 400 from the charges route, so a 403 shows that the right to write
  // is checked first. A route added to `FAULTS` is covered here as well.
  for (const path of [...Object.keys(FAULTS), 'offline-mode', 'theme_mode']) {
    expect((await cashier.put(`/api/settings/${path}`, {})).status, path).toBe(403);
  }
});
