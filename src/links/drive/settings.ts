import { currentConnection } from '../../db/connection.ts';
import { getSettingValue, upsertSettings } from '../../db/settings/settings-store.ts';
import { isList, parseJson } from '../../rules/fields.ts';

type DriveKey = `google_drive_${string}`;

/** An empty value reads like an absent one. */
export function stored(key: DriveKey): string {
  return getSettingValue(key) ?? '';
}

/** Writes all of the entries or none. It still works while a shutdown waits for Drive work to end. */
export function store(entries: Readonly<Record<DriveKey, unknown>>): void {
  currentConnection().transaction(() => upsertSettings(entries))();
}

/** No other id is ever put into a query, an address or a setting. */
export function safeId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{1,256}$/.test(value);
}

/** A disconnect that Google has not confirmed locks the link until it is repeated. */
export function isRevocationUnconfirmed(): boolean {
  return stored('google_drive_revoke_status') === 'unconfirmed';
}

export function isReauthLatched(): boolean {
  return stored('google_drive_last_error_code') === 'reauth_required';
}

export function currentDestinationId(): string {
  return stored('google_drive_destination_folder_id') || stored('google_drive_folder_id');
}

/** Every folder that has held this installation's backups, the current one first. */
export function readOwnedDestinations(): string[] {
  const remembered = parseJson(stored('google_drive_owned_destinations'));
  const earlier = isList(remembered) ? remembered.filter(safeId) : [];
  return [...new Set([currentDestinationId(), ...earlier])].filter(Boolean);
}
