/** What the register says of itself and of the store. No name, order, amount or customer is ever read here. */
import { getSettingValue, isSettingTrueOrOne } from '../../../db/settings/settings-store.ts';
import { host } from '../../../platform/host.ts';
import { definedOnly, emailField } from '../../../rules/analytics/values.ts';
import type { Fields } from '../../../rules/fields.ts';
import { getInstallSource, getRunMode, reportedRegion } from '../installation.ts';
import type { ConsentState } from './consent.ts';
import { findFirstUser } from './identity.ts';

/** Carried by every usage and exception event, the screens' too. */
export function readSuperProperties({ identity, environment }: ConsentState): Fields {
  const { version } = host();
  return definedOnly({
    app_version: version,
    platform: process.platform,
    run_mode: getRunMode(),
    install_source: getInstallSource(),
    environment: environment ?? 'development',
    release_channel: /-beta\b/.test(version) ? 'beta' : 'stable',
    install_ref: identity.installRef,
    store_ref: identity.accountRef,
  });
}

export function readStoreProperties(): Fields {
  return definedOnly({
    ...reportedRegion(),
    language: getSettingValue('language') || undefined,
    service_model: getSettingValue('service_model') || undefined,
    kds_enabled: getSettingValue('kds_enabled') === null ? undefined : isSettingTrueOrOne('kds_enabled'),
  });
}

export function readPersonProperties(consent: ConsentState): Fields {
  const email = consent.level === 'full' ? readInstallationEmail() : undefined;
  return { ...readStoreProperties(), ...readSuperProperties(consent), ...(email && { email }) };
}

export function readInstallationEmail(): string | undefined {
  return emailField(getSettingValue('email')) ?? emailField(findFirstUser()?.email);
}
