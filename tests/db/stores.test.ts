import bcrypt from 'bcrypt';
import { beforeEach, expect, it } from 'vitest';
import { withTxn } from '../../src/db/connection.ts';
import { appendJsonArray } from '../../src/db/json-column.ts';
import { isVoidedItemKdsVisible } from '../../src/db/kitchen-lines.ts';
import { getNextSequence, nextZNumber } from '../../src/db/sequences.ts';
import { numberingBusinessDateStamp, requireTenantTimezone } from '../../src/db/settings/business-day.ts';
import {
  ensureCloudIdentity,
  getCachedPairingCode,
  setCachedPairingCode,
} from '../../src/db/settings/installation-identity.ts';
import {
  clearGoogleDriveRestoreBinding,
  getSettingValue,
  upsertSetting,
  upsertSettings,
} from '../../src/db/settings/settings-store.ts';
import { isDiagnosticsTransmissionEnabled, isKdsEnabled, isTelemetryEnabled } from '../../src/db/settings/switches.ts';
import { generateShortId } from '../../src/db/short-ids.ts';
import { verifyPin, verifyPinAsync } from '../../src/platform/pin-hash.ts';
import { clock } from '../support/clock.ts';
import { addRow, openNewDatabase, useDataFolder } from '../support/data-folder.ts';

useDataFolder();
beforeEach(openNewDatabase);

it('reads switches as exact text, and sends diagnostics only with consent', () => {
  upsertSettings({ kds_enabled: 'False', telemetry_enabled: 'TRUE', diagnostics_transmission_enabled: true });
  expect([isKdsEnabled(), isTelemetryEnabled(), isDiagnosticsTransmissionEnabled()]).toEqual([true, false, true]);
  upsertSettings({ kds_enabled: false, telemetry_enabled: true, diagnostics_consent: false });
  expect([isKdsEnabled(), isTelemetryEnabled(), isDiagnosticsTransmissionEnabled()]).toEqual([false, true, false]);
});

it('makes the cloud identity once, and keeps its hash when the secret is made anew', () => {
  upsertSettings({ cloud_device_secret: '', cloud_pos_hash: '' });
  const first = ensureCloudIdentity();
  expect(first).toEqual({
    deviceSecret: expect.stringMatching(/^[\w-]{43}$/),
    posHash: expect.stringMatching(/^pos_[0-9a-f]{40}$/),
  });
  expect(ensureCloudIdentity()).toEqual(first);

  upsertSetting('cloud_device_secret', null);
  const second = ensureCloudIdentity();
  expect(second.posHash).toBe(first.posHash);
  expect(second.deviceSecret).not.toBe(first.deviceSecret);
});

it('offers a pairing code until the instant it expires', () => {
  setCachedPairingCode('123456', '2026-03-10T12:00:01Z');
  expect(getCachedPairingCode()).toEqual({ code: '123456', expiresAt: '2026-03-10T12:00:01Z' });
  clock.advance({ seconds: 1 });
  expect(getCachedPairingCode()).toBeNull();
});

it('drops the Drive binding but not the Drive preferences', () => {
  upsertSettings({ google_drive_job: '{}', google_drive_frequency: 'weekly' });
  clearGoogleDriveRestoreBinding();
  expect(['google_drive_job', 'google_drive_frequency'].map((key) => getSettingValue(key))).toEqual([null, 'weekly']);
});

it('appends to a JSON column whatever it held, and lets no name into the SQL unchecked', () => {
  const appendedTo = (stored: string | null) => {
    upsertSetting('list', stored);
    appendJsonArray('settings', 'key', 'list', 'value', 2);
    return getSettingValue('list');
  };
  expect(['[1]', '{"a":1}', 'broken', '', null].map(appendedTo)).toEqual(['[1,2]', '[{"a":1},2]', '[2]', '[2]', '[2]']);
  expect(() => appendJsonArray('settings', '1=1 OR key', 'list', 'value', 2)).toThrow(
    'Invalid identifier: table=settings',
  );
});

it('stamps numbers with the business date of the store, and with none before it has a country', () => {
  upsertSettings({ country: null });
  expect(requireTenantTimezone).toThrow(expect.objectContaining({ status: 409 }));

  upsertSettings({ country: 'JP', timezone: 'Nowhere/Land', business_day_start_time: '05:00' });
  clock.set('2025-03-07T19:59:59Z');
  expect(numberingBusinessDateStamp(requireTenantTimezone())).toBe('20250307');
  clock.advance({ seconds: 1 });
  expect(numberingBusinessDateStamp(requireTenantTimezone())).toBe('20250308');
});

it('counts each bucket from 1 and takes back a number whose transaction failed', () => {
  expect([nextZNumber(), nextZNumber(), getNextSequence('orders', 'ALL')]).toEqual([1, 2, 1]);
  const refusedClose = () => {
    nextZNumber();
    throw new Error('refused');
  };
  expect(() => withTxn(refusedClose)).toThrow('refused');
  expect(nextZNumber()).toBe(3);
});

it('draws short ids until it has to give up', () => {
  expect(generateShortId('categories')).toMatch(/^[a-z0-9]{6}$/);
  for (const id of 'abcdefghijklmnopqrstuvwxyz0123456789') addRow('categories', { id, name: id });
  expect(() => generateShortId('categories', 1)).toThrow('could not find unique id for categories after 20 attempts');
});

it('shows a voided line for less than a quarter of an hour', () => {
  const voidTimes = [null, '2026-03-10 11:45:01', '2026-03-10 11:45:00', 'never'];
  expect(voidTimes.map(isVoidedItemKdsVisible)).toEqual([true, true, false, false]);
});

it('compares a PIN as text, and matches nothing with an empty PIN or hash', async () => {
  const hash = bcrypt.hashSync('1234', 4);
  for (const verify of [verifyPin, verifyPinAsync]) {
    const verdicts = [
      verify(hash, 1234),
      verify(hash, '4321'),
      verify(null, '1234'),
      verify(bcrypt.hashSync('', 4), ''),
    ];
    expect(await Promise.all(verdicts)).toEqual([true, false, false, false]);
  }
});
