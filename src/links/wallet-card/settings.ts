import { bumpSettingsRevision } from '../../db/connection.ts';
import { getSettingValue, upsertSetting, upsertSettings } from '../../db/settings/settings-store.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { isRecord, parseJson } from '../../rules/fields.ts';
import type { WalletCardInfo } from './program.ts';
import type { WalletCardConfig } from './service.ts';

const WALLET_CARD_KEYS = {
  url: 'wallet_card_url',
  key: 'wallet_card_key',
  info: 'wallet_card_info',
  lastSyncAt: 'wallet_card_last_sync_at',
  lastError: 'wallet_card_last_error',
  eventsAfter: 'wallet_card_events_after',
} as const;

type StateName = 'lastSyncAt' | 'lastError' | 'eventsAfter';

/** The last error that stops all traffic until the owner connects again. */
export const KEY_INVALID = 'pos_key_invalid';

/** Null means not connected. */
export function walletCardConfig(): WalletCardConfig | null {
  const url = getSettingValue(WALLET_CARD_KEYS.url)?.trim();
  const key = url && decryptKey(getSettingValue(WALLET_CARD_KEYS.key) ?? '');
  return url && key ? { url, key } : null;
}

function decryptKey(stored: string): string {
  try {
    return host().secureStorage.decryptString(Buffer.from(stored, 'base64')).trim();
  } catch {
    // A backup that was restored on another machine brings a key that this one cannot read.
    return '';
  }
}

export function savedWalletCardInfo(): WalletCardInfo | null {
  const stored = getSettingValue(WALLET_CARD_KEYS.info);
  if (!stored) return null;
  const info = parseJson(stored);
  if (info === undefined) log.warn('[WalletCard] saved card info is unreadable');
  return isRecord(info) ? info : null;
}

/** The connection, if a card program has been chosen for it. */
export function connectedProgram(): (WalletCardConfig & { programId: unknown }) | null {
  const config = walletCardConfig();
  const programId = config && savedWalletCardInfo()?.program_id;
  return config && programId ? { ...config, programId } : null;
}

/** Empty when there is none. */
export function readState(name: StateName): string {
  return getSettingValue(WALLET_CARD_KEYS[name]) ?? '';
}

/** Writes only a change: a write makes everything that is derived from settings stale, and the sweep comes often. */
export function writeState(name: StateName, value: string): void {
  if (readState(name) !== value) upsertSetting(WALLET_CARD_KEYS[name], value);
}

export function storeConnection({ url, key }: WalletCardConfig, info: WalletCardInfo): void {
  upsertSettings({
    [WALLET_CARD_KEYS.url]: url,
    [WALLET_CARD_KEYS.key]: host().secureStorage.encryptString(key).toString('base64'),
    [WALLET_CARD_KEYS.info]: info,
    [WALLET_CARD_KEYS.lastError]: '',
    [WALLET_CARD_KEYS.eventsAfter]: '0',
  });
}

export function eraseConnection(): void {
  sql(`DELETE FROM settings WHERE key IN ${JSON_LIST}`).run(JSON.stringify(Object.values(WALLET_CARD_KEYS)));
  bumpSettingsRevision();
}
