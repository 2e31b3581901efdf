/*
 * Reads and writes one setting at a time through `/api/settings/<key>` and checks both the reply
 * and what reached the settings table. Writes mostly go through `changesBy`, which compares the
 * table before and after the request, so a side effect on another key shows up as well. The later
 * cases follow writes that do more than store a value, with their events, linked keys and pairing
 * codes, and end with the rate limit.
 */
import { describe, expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql, sqlValue } from '../../src/db/sql.ts';
import { on } from '../../src/shop/events.ts';
import { useShop } from '../support/shop.ts';
import { changesBy, storedSettings } from './stored-settings.ts';

const shop = useShop();
const get = (key: string) => shop.owner.get(`/api/settings/${key}`);
const put = (key: string, value: unknown) => shop.owner.put(`/api/settings/${key}`, { value });

describe('reading', () => {
  it('never gives a secret away, in the list or by its key', async () => {
    const masked = {
      mobile_pairing_code: '****',
      cloud_last_error: 'Cloud service request failed',
      cloud_api_key: '****1234',
      cloud_device_secret: '****1234',
      cloud_deletion_status_token: '****1234',
      posthog_project_token: '****1234',
      posthog_host: '****1234',
    };
    const hidden = ['google_drive_account', 'telegram_chat_id', 'wallet_card_api_key', 'whatsapp_automation_config'];
    const planted = [...Object.keys(masked), ...hidden];
    // Every planted value ends in 1234, so `****1234` shows that a masked secret keeps its last
    // four characters. The pairing code is covered whole, and the cloud error gives way to a fixed
    // phrase.
    upsertSettings(Object.fromEntries(planted.map((key) => [key, 'planted-1234'])));

    const { settings } = await get('').ok();
    expect(settings).toMatchObject({ ...masked, business_name: 'Corner Café' });
    expect(settings.jwt_secret).toMatch(/^\*{4}.{4}$/);
    expect(hidden.filter((key) => key in settings)).toEqual([]);
    // The refusal goes by the key, not by the row: `telegram_never_stored` was not planted and is
    // still answered with 403 instead of 404.
    for (const key of [...planted, 'jwt_secret', 'telegram_never_stored']) {
      const error = 'This setting is sensitive and cannot be read directly';
      expect(await get(key), key).toMatchObject({ status: 403, body: { error } });
    }
  });

  it('answers the default of an unset key, and 404 where there is none', async () => {
    sql("DELETE FROM settings WHERE key IN ('orders_layout', 'theme_mode', 'z_report_language_policy')").run();
    expect(await get('orders_layout').ok()).toEqual({
      setting: { key: 'orders_layout', value: 'split', updated_at: null },
    });
    expect((await get('theme_mode').ok()).setting.value).toBe('system');
    // `constructor` and `__proto__` exist on every plain JavaScript object, so a lookup of
    // defaults that did not ask for own keys could find something and answer 200 for them.
    for (const key of ['z_report_language_policy', 'constructor', '__proto__']) {
      expect(await get(key), key).toMatchObject({ status: 404, body: { error: 'Setting not found' } });
    }
  });
});

describe('writing', () => {
  const NOT_ALLOWED = 'This setting cannot be updated via wildcard route';

  // Each row is key, value sent, value stored. Everything but null ends up as text: false becomes
  // 'false', a list becomes JSON. Free text keeps its spaces, while ' usd ' is trimmed and
  // upper-cased.
  it.each([
    ['bill_footer_message', ' Thanks ', ' Thanks '],
    ['bill_footer_message', null, null],
    ['tables_required', false, 'false'],
    ['paper_size', 58, '58'],
    ['cash_drawer_pulse_methods', ['cash', 'card'], '["cash","card"]'],
    ['tax_plugin_request:KG', 'asked', 'asked'],
    ['multi_counter_enabled', true, 'true'],
    ['currency', ' usd ', 'USD'],
    ['country', 'us', 'US'],
    ['timezone', 'America/Chicago', 'America/Chicago'],
    ['business_phone', '(212) 555-0142', '+12125550142'],
    ['bill_template', 'Compact', '{"source":"core","id":"compact"}'],
  ])('stores %s sent as %j as %j and nothing else', async (key, sent, value) => {
    const { reply, changed } = await changesBy(() => put(key, sent).ok());
    expect(reply).toEqual({ setting: { key, value, updated_at: expect.any(String) } });
    // `changed` lacks the key when the stored value was already the same, so it is read from the
    // table here. Whatever else is in `changed` makes the comparison fail.
    expect({ ...changed, [key]: storedSettings()[key] }).toEqual({ [key]: value });
  });

  // A missing value has an error of its own, whereas null is left to the setting: `country`
  // rejects it, `bill_footer_message` above stores it. The currency rows differ too: EURO is no
  // code and gets 400, while eur is a valid one but not the shop's, which gets 409.
  it.each<[key: string, value: unknown, status: number, error: unknown]>([
    ['jwt_secret', 'x', 403, NOT_ALLOWED],
    ['custom_charges', 'x', 403, NOT_ALLOWED],
    ['offline_mode', 'x', 403, NOT_ALLOWED],
    ['tax_plugin_request:kg', 'x', 403, NOT_ALLOWED],
    ['tax_plugin_request:KGZ', 'x', 403, NOT_ALLOWED],
    ['business_name', undefined, 400, 'Value is required'],
    ['bill_template', 'fancy', 400, 'Unsupported bill template'],
    ['theme_mode', 'Dark', 400, 'Invalid theme_mode value'],
    ['orders_layout', null, 400, 'orders_layout must be "split" or "cards"'],
    ['pos_category_sort', 'price_asc', 400, 'pos_category_sort must be "saved", "name" or "popular"'],
    ['pos_item_sort', 'price', 400, 'pos_item_sort must be "saved", "name", "price_asc", "price_desc" or "popular"'],
    ['require_open_shift', 'yes', 400, 'require_open_shift must be a boolean'],
    ['currency', 'EURO', 400, 'Invalid currency'],
    ['currency', 'eur', 409, 'currency_change_requires_reset'],
    ['country', 'ZZ', 400, 'Invalid timezone, currency, or country'],
    ['country', null, 400, 'Invalid timezone, currency, or country'],
    ['timezone', 'America/NewYork', 400, 'Invalid timezone, currency, or country'],
    ['timezone', null, 400, 'Invalid timezone, currency, or country'],
    ['calendar', 'persian', 400, 'Invalid calendar for country US'],
    ['kot_language_policy', '{', 400, 'kot_language_policy must be valid policy JSON'],
    ['business_phone', '12', 400, expect.stringMatching(/^Invalid phone number format/)],
  ])('refuses %s as %j', async (key, value, status, error) => {
    expect(await changesBy(() => put(key, value))).toEqual({
      reply: expect.objectContaining({ status, body: expect.objectContaining({ error }) }),
      changed: {},
    });
  });

  it('leaves the counter configuration to the owner', async () => {
    const manager = await shop.as('manager');
    expect(await manager.put('/api/settings/multi_counter_enabled', { value: true })).toMatchObject({
      status: 403,
      body: { error: 'Only the store owner can modify counter configuration' },
    });
  });

  it('marks a diagnostics choice for syncing, and lets none be switched on during a cloud deletion', async () => {
    const heard: unknown[] = [];
    on('settingWritten', (event) => heard.push(event));
    await put('diagnostics_transmission_enabled', 'ON').ok();
    const first = storedSettings();
    expect(first).toMatchObject({ diagnostics_transmission_enabled: 'true', diagnostics_settings_explicit: 'true' });

    upsertSettings({ cloud_deletion_status: 'pending' });
    // 1 counts as switching on, which a pending deletion blocks. Switching off below still goes
    // through.
    expect(await put('diagnostics_consent', 1)).toMatchObject({
      status: 409,
      body: { error: 'cloud_deletion_pending' },
    });
    await put('diagnostics_consent', 'off').ok();
    expect(storedSettings().diagnostics_consent_change_id).not.toBe(first.diagnostics_consent_change_id);
    // The refused write announced nothing, and listeners get the stored text, not the 'ON' or
    // 'off' that was sent.
    expect(heard).toEqual([
      { key: 'diagnostics_transmission_enabled', value: 'true' },
      { key: 'diagnostics_consent', value: 'false' },
    ]);
  });

  it('keeps the older telemetry key in step', async () => {
    // Both directions, since copying the consent but not its withdrawal would leave the older key
    // at 'true'.
    for (const value of ['true', 'false']) {
      await put('telemetry_enabled', value).ok();
      expect(storedSettings().anonymous_data_consent).toBe(value);
    }
  });

  it('voids the kitchen pairing codes only at the moment the display is switched off', async () => {
    // The far expiry date rules out that a code is gone because it ran out.
    const pair = () =>
      sql("INSERT INTO kds_pairing_tokens (id, token, expires_at) VALUES ('1', 't', '2999-01-01')").run();
    const codes = () => sqlValue<number>('SELECT COUNT(*) FROM kds_pairing_tokens').get();
    pair();
    await put('kds_enabled', true).ok();
    expect(codes()).toBe(1);
    await put('kds_enabled', false).ok();
    expect(codes()).toBe(0);
    pair();
    // Off to off is no switch, so the code inserted a moment ago stays.
    await put('kds_enabled', false).ok();
    expect(codes()).toBe(1);
  });
});

it('limits writes to 60 a minute even from this machine, and its reads not at all', async () => {
  // Each write repeats the same value, so requests are counted and not changes. The count has to
  // start at zero: one earlier write within the same minute would make the sixtieth fail.
  for (let write = 0; write < 60; write++) await put('theme_mode', 'dark').ok();
  expect((await put('theme_mode', 'dark')).status).toBe(429);
  for (let read = 0; read < 121; read++) await get('theme_mode').ok();
});
