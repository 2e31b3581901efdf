/*
 * Builds the full set of settings for a new store from the checked request and the raw body, and
 * leaves the writing to the caller. Checked values are taken from the request. Of the rest, an
 * answer that is missing from the body is either derived, as with the symbol and the billing type,
 * or left undefined so that no row is written.
 */
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { DEFAULT_CLOUD_SERVER_URL } from '../../platform/maker-services.ts';
import { parseProductAnalyticsLevel } from '../../rules/analytics/levels.ts';
import type { Fields } from '../../rules/fields.ts';
import { countryConfirmationPatch, deriveCurrencySymbol } from '../settings/regional.ts';
import { readInstagramHandle } from '../settings/store-profile.ts';
import { firstText, type SetupRequest } from './first-run-request.ts';

/**
 * Stored as it stands, whichever analytics level was chosen.
 */
const TELEMETRY_SCOPE = 'usage_stats,country,app_version,platform,session_duration,feature_usage,error_diagnostics';

/** The settings of a new store. An undefined one is not written. What the request did not check is taken from `body`. */
export function firstRunSettings(request: SetupRequest, body: Fields): Fields {
  const { country, currency, phone, serviceModel } = request;
  // Written under both `business_address` and `address`, as the phone is under `business_phone`
  // and `phone`, so each pair starts out equal.
  const address = firstText(body.business_address, body.address);
  const tableService = serviceModel === 'finedine';
  // A level of 'off' stores false for both `anonymous_data_consent` and `telemetry_enabled`.
  const level = parseProductAnalyticsLevel(body.product_analytics_level);
  // Where `||` is used, an empty text also falls back: 'finedine' without a billing type gives
  // 'postpaid' with tables required, 'qsr' gives 'prepaid' without. `?? undefined` replaces only
  // null, which would otherwise be an entry to write, and keeps an empty text.
  return {
    business_name: firstText(body.store_name, body.business_name) || 'Store',
    business_type: request.businessType,
    country: country.code,
    currency,
    currency_symbol: body.currency_symbol || deriveCurrencySymbol(currency, country.code),
    timezone: request.timezone,
    language: body.language ?? undefined,
    business_address: address,
    business_phone: phone,
    address,
    phone,
    instagram_handle: readInstagramHandle(body.instagram_handle ?? ''),
    email: request.owner.email,
    tax_registration_number: body.tax_registration_number ?? undefined,
    state_code: body.state_code ?? undefined,
    tax_registered: body.tax_registered ?? undefined,
    billing_type: body.billing_type || (tableService ? 'postpaid' : 'prepaid'),
    tables_required: tableService,
    service_model: serviceModel,
    setup_profile: request.profile,
    onboarding_completed: true,
    ...countryConfirmationPatch(country.code, getSettingValue('country'), body.country_selected),
    anonymous_data_consent: level !== 'off',
    telemetry_enabled: level !== 'off',
    product_analytics_level: level ?? undefined,
    telemetry_scope: TELEMETRY_SCOPE,
    split_checks_enabled: false,
    // Setup never switches the cloud link on, whatever the body says.
    cloud_sync_enabled: '0',
    cloud_server_url: DEFAULT_CLOUD_SERVER_URL,
    email_product_updates: body.email_product_updates === true,
    email_marketing: body.email_marketing === true,
    cloud_services_disabled_by_user: true,
  };
}
