import { envText } from '../../platform/environment.ts';
import { log } from '../../platform/log.ts';
import { qrDataUrl } from '../../platform/qr-code.ts';
import { parseUrl } from '../../rules/allowed-urls.ts';

interface AppEntry {
  readonly id: string;
  readonly name: string;
  readonly tagline: string;
  readonly ios_url: string | null;
  readonly android_url: string | null;
  readonly landing_url: string | null;
}

const MORE_APPS: readonly AppEntry[] = [];

const TIBERLY_APP: Omit<AppEntry, 'landing_url'> = {
  id: 'tiberly',
  name: 'Tiberly',
  tagline: 'See live sales, daily summaries, and reports for your store from your phone.',
  ios_url: null,
  android_url: null,
};

export function listMoreApps() {
  return Promise.all(MORE_APPS.map(cardOf));
}

export function getCompanionApp() {
  const page = envText('MIREL_COMPANION_APP_URL') ?? '';
  return cardOf({ ...TIBERLY_APP, landing_url: parseUrl(page)?.protocol === 'https:' ? page : null });
}

async function cardOf(app: AppEntry) {
  const link = app.ios_url ?? app.android_url ?? app.landing_url;
  const withoutCode = (error: unknown) => {
    log.warn(`[MoreApps] QR generation failed for ${app.id}:`, error);
    return null;
  };
  const qr_data_url = link === null ? null : await qrDataUrl(link).catch(withoutCode);
  return { ...app, qr_data_url, available: link !== null };
}
