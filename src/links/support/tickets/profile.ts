import { hostname } from 'node:os';
import { getCurrentSchemaVersion } from '../../../db/connection.ts';
import { getSettingValue } from '../../../db/settings/settings-store.ts';
import { isOneOf, trimmedText } from '../../../rules/fields.ts';
import { findAccount, findFirstActiveOwner } from '../../../shop/identity/accounts.ts';
import type { RequestUser } from '../../../shop/identity/request-user.ts';
import { getCloudStatus } from '../../cloud/status.ts';
import { applicationFacts } from './payload.ts';

const CATEGORIES = ['general', 'bug', 'feature', 'account', 'printer', 'tax'] as const;
const MAX_CLOUD_ERROR_LENGTH = 500;

const BLANK_PROFILE = {
  contact_name: '',
  contact_email: '',
  contact_phone: '',
  restaurant_name: '',
  country: '',
  timezone: '',
  submitted_by_role: '',
};

export type SupportProfile = Readonly<typeof BLANK_PROFILE>;

/** Blank without a user: nothing about the owner or the business is told before sign-in. */
export function supportProfile(user: RequestUser | undefined): SupportProfile {
  if (!user) return BLANK_PROFILE;
  const owner = findFirstActiveOwner();
  const account = findAccount(user.userId);
  const contact = account?.is_active ? account : owner;
  return {
    contact_name: firstText(contact?.name, owner?.name),
    contact_email: firstText(getSettingValue('email'), owner?.email, contact?.email),
    contact_phone: firstText(getSettingValue('business_phone'), getSettingValue('phone')),
    restaurant_name: firstText(getSettingValue('business_name')),
    country: firstText(getSettingValue('country')),
    timezone: firstText(getSettingValue('timezone')),
    submitted_by_role: firstText(contact?.role, user.role),
  };
}

/** The system's state as both a ticket and a support bundle report it. Takes the category as it was asked for. */
export function buildSystemDiagnostics(user: RequestUser | undefined, category: unknown) {
  const { restaurant_name, country, timezone, submitted_by_role } = supportProfile(user);
  const cloud = getCloudStatus();
  return {
    category: resolveCategory(category),
    restaurant_name,
    country,
    timezone,
    ...applicationFacts(),
    arch: process.arch,
    device_name: hostname(),
    schema_version: getCurrentSchemaVersion(),
    cloud: {
      registration_status: cloud.cloud_registration_status,
      connected: cloud.cloud_connected,
      relay_mode: cloud.cloud_relay_mode,
      last_error: cloud.cloud_last_error?.slice(0, MAX_CLOUD_ERROR_LENGTH) || null,
      pending_events: cloud.outbox_pending,
      failed_events: cloud.outbox_failed,
    },
    submitted_by_role,
  };
}

export function resolveCategory(category: unknown): (typeof CATEGORIES)[number] {
  return isOneOf(CATEGORIES, category) ? category : 'general';
}

function firstText(...candidates: unknown[]): string {
  return candidates.map(trimmedText).find(Boolean) ?? '';
}
