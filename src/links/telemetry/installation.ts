import { readFileSync } from 'node:fs';
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { envText } from '../../platform/environment.ts';
import { host } from '../../platform/host.ts';
import { linuxPackageFromOsRelease } from '../../rules/linux-package.ts';
import { normalizeSupportedCurrencyCode } from '../../rules/regional/currencies.ts';
import { readCountryProvenance } from '../../shop/settings/country-provenance.ts';

/** Each of these package formats sets an environment variable for the program that it runs. */
const LINUX_BUNDLES = [
  ['SNAP', 'snap'],
  ['APPIMAGE', 'appimage'],
  ['FLATPAK_ID', 'flatpak'],
] as const;

export function getRunMode(): 'packaged' | 'dev' {
  return host().isPackaged ? 'packaged' : 'dev';
}

/** Where this copy of the application came from. */
export function getInstallSource(): string {
  if (!host().isPackaged) return 'dev';
  if (host().isMicrosoftStoreBuild) return 'ms_store';
  if (host().isMacAppStoreBuild) return 'mac_app_store';
  const bundle = LINUX_BUNDLES.find(([variable]) => envText(variable)?.trim());
  if (bundle) return bundle[1];
  if (process.platform === 'win32' || process.platform === 'darwin') return 'github';
  try {
    return linuxPackageFromOsRelease(readFileSync('/etc/os-release', 'utf8'));
  } catch {
    return 'linux_package';
  }
}

/** The country only once the owner has confirmed it, and the currency only when it is a real one. */
export function reportedRegion(): { country?: string; currency?: string } {
  return {
    country: readCountryProvenance().country ?? undefined,
    currency: normalizeSupportedCurrencyCode(getSettingValue('currency')) ?? undefined,
  };
}
