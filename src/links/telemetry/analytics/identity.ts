/** How much the owner shares, and under which id. */
import { randomUUID } from 'node:crypto';
import { getSettingValue, isSettingTrue, upsertSetting } from '../../../db/settings/settings-store.ts';
import { isTelemetryEnabled } from '../../../db/settings/switches.ts';
import { sql } from '../../../db/sql.ts';
import { sha256Hex } from '../../../platform/digest.ts';
import {
  PRODUCT_ANALYTICS_LEVEL_SETTING,
  parseProductAnalyticsLevel,
  type SharingLevel,
} from '../../../rules/analytics/levels.ts';
import { emailField, opaqueReference } from '../../../rules/analytics/values.ts';

export interface PostHogIdentity {
  distinctId: string;
  /** True only for an account. */
  identified: boolean;
  installRef?: string;
  accountRef?: string;
}

/** At the "off" level nothing ties one launch to the next. */
const LAUNCH_ID = randomUUID();

const storedLevel = () => parseProductAnalyticsLevel(getSettingValue(PRODUCT_ANALYTICS_LEVEL_SETTING));

/** Always "off" while telemetry is off. Once telemetry is on again, a stored "off" is read as "anonymous". */
export function readProductAnalyticsLevel(): SharingLevel {
  if (!isTelemetryEnabled()) return 'off';
  const stored = storedLevel();
  if (stored === 'full') return stored;
  return stored || isSettingTrue('onboarding_completed') ? 'anonymous' : 'off';
}

export function productAnalyticsChoicePending(): boolean {
  return isTelemetryEnabled() && isSettingTrue('onboarding_completed') && !storedLevel();
}

export function resolvePostHogIdentity(level: SharingLevel): PostHogIdentity {
  if (level === 'off') return { distinctId: `anon_${LAUNCH_ID}`, identified: false };
  const installRef = readInstallRef();
  const accountRef = level === 'full' ? readAccountRef() : undefined;
  return accountRef
    ? { distinctId: `acct_${accountRef}`, identified: true, installRef, accountRef }
    : { distinctId: `inst_${installRef}`, identified: false, installRef };
}

/** The device's id, until it has been merged into this account. */
export function pendingAlias(identity: PostHogIdentity): string | null {
  const pair = pairOf(identity);
  return pair && getSettingValue('posthog_aliased') !== pair ? `inst_${identity.installRef}` : null;
}

export function markAliased(identity: PostHogIdentity): void {
  const pair = pairOf(identity);
  if (pair) upsertSetting('posthog_aliased', pair);
}

/** The owner whom first-run setup created. */
export function findFirstUser() {
  return sql<{ email: string | null; created_at: string | null }>(
    'SELECT email, created_at FROM users ORDER BY rowid LIMIT 1',
  ).get();
}

function pairOf({ accountRef, installRef }: PostHogIdentity): string | null {
  return accountRef && installRef ? `${accountRef}|${installRef}` : null;
}

function readInstallRef(): string {
  let seed = getSettingValue('posthog_install_seed');
  if (!seed) {
    seed = randomUUID();
    upsertSetting('posthog_install_seed', seed);
  }
  return reference('install', seed);
}

/** Derived once and then stored, so that a store stays the same PostHog person when its email address changes. */
function readAccountRef(): string | undefined {
  const stored = opaqueReference(getSettingValue('posthog_account_ref'));
  if (stored) return stored;
  const derived = accountRefForEmail(getSettingValue('email')) ?? accountRefForEmail(findFirstUser()?.email);
  if (derived) upsertSetting('posthog_account_ref', derived);
  return derived;
}

function accountRefForEmail(email: unknown): string | undefined {
  const normalized = emailField(email)?.toLowerCase();
  return normalized && /^[^@]+@[^@]+$/.test(normalized) ? reference('account', normalized) : undefined;
}

function reference(namespace: 'install' | 'account', value: string): string {
  return sha256Hex(`harbrin-${namespace}:${value}`).slice(0, 16);
}
