import { describe, expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { insertRow, sql } from '../../src/db/sql.ts';
import { listInstalledPrintTemplates } from '../../src/printers/templates/lookups.ts';
import { isAvailableBillTemplate, upgradeBillTemplateValue } from '../../src/printers/templates/selection.ts';
import { resolveReportLanguage } from '../../src/shop/settings/report-language.ts';
import { useShop } from '../support/shop.ts';
import { addTemplate, TEMPLATES } from './fixtures.ts';

const shop = useShop();

const reading = (value: unknown) => [upgradeBillTemplateValue(value), isAvailableBillTemplate(value)];

describe('bill template selection', () => {
  it.each<[unknown, string | null, boolean]>([
    [' Compact ', '{"source":"core","id":"compact"}', true],
    [' {"id":"classic","source":"core","x":1} ', '{"source":"core","id":"classic"}', true],
    [{ source: 'core', id: 'Classic' }, '{"source":"core","id":"Classic"}', false],
    [{ source: 'pack', id: 'gone' }, '{"source":"pack","id":"gone"}', false],
    ['{"source":"Core","id":"classic"}', null, false],
    [' ', null, false],
    [['classic'], null, false],
  ])('reads %j', (value, stored, available) => {
    expect(reading(value)).toEqual([stored, available]);
  });

  it('offers a merchant template only while it is active', async () => {
    const id = await addTemplate(shop.owner);
    const stored = `{"source":"merchant","id":"${id}"}`;
    expect(reading(id)).toEqual([stored, false]);
    await shop.owner.post(`${TEMPLATES}/${id}/activate`).ok();
    expect(reading(id)).toEqual([stored, true]);
    await shop.owner.post(`${TEMPLATES}/${id}/archive`).ok();
    expect(reading(stored)).toEqual([stored, false]);
  });

  it('drops the template of a pack version that is revoked', () => {
    const version = sql<{ id: string; pack_id: string }>('SELECT id, pack_id FROM country_pack_versions').get();
    insertRow('installed_print_templates', {
      template_id: 'us-receipt',
      pack_id: version?.pack_id,
      pack_version_id: version?.id,
      country: 'US',
      jurisdiction: 'US',
      display_name: 'US receipt',
      paper_widths_json: '["cols-42"]',
      renderer_json: '{}',
      template_payload_json: '{}',
      status: 'installed',
    });
    expect(reading('us-receipt')).toEqual(['{"source":"pack","id":"us-receipt"}', true]);
    expect(listInstalledPrintTemplates()).toMatchObject([{ template_id: 'us-receipt', status: 'installed' }]);

    sql("UPDATE country_pack_versions SET status = 'revoked'").run();
    expect(reading('us-receipt')).toEqual([null, false]);
    expect(listInstalledPrintTemplates()).toEqual([]);
  });
});

describe('report language', () => {
  it("is the requested one, else the Z report's, else the store's, else English", () => {
    upsertSettings({ language: 'xx' });
    expect(resolveReportLanguage()).toBe('en');
    upsertSettings({ language: 'de-DE' });
    expect(resolveReportLanguage('pt_BR')).toBe('de');
    upsertSettings({ z_report_language_policy: { primary: { mode: 'fixed', language: 'ar' } } });
    expect([resolveReportLanguage(''), resolveReportLanguage('pt-BR')]).toEqual(['ar', 'pt']);
  });
});
