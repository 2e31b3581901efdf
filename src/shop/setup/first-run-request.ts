/*
 * Turns the body of a first-run request into checked, typed values before setup uses them. Region,
 * owner, PINs and kind of shop are read in that order, and the first reader to find a fault ends
 * the request with a refusal, so later faults are not reported with it. Nothing is written here.
 * Optional answers get defaults on the way, some from the chosen country and some fixed.
 */
import {
  isMasterPinFormat,
  isStaffPin,
  isValidEmail,
  normalizeEmail,
  pinText,
} from '../../rules/access/credentials.ts';
import { type Fields, isOneOf, toText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { type CountryProfile, getCountryByCode } from '../../rules/regional/countries.ts';
import { normalizeSupportedCurrencyCode } from '../../rules/regional/currencies.ts';
import { isValidTimeZone } from '../../rules/regional/time-zones.ts';
import { isMasterPinAvailable } from '../identity/master-pin.ts';
import { readNewPassword } from '../identity/password-change.ts';
import { readBusinessPhone } from '../settings/store-profile.ts';

const VALID_BUSINESS_TYPES = ['restaurant'] as const;
const VALID_SETUP_PROFILES = ['empty', 'express', 'demo'] as const;
/** Quick service, paid when ordering, or table service. */
const VALID_SERVICE_MODELS = ['qsr', 'finedine'] as const;

export type SetupProfile = (typeof VALID_SETUP_PROFILES)[number];
export type ServiceModel = (typeof VALID_SERVICE_MODELS)[number];
/**
 * Taken from the reader's result, so a field added to one of the readers appears here by itself.
 */
export type SetupRequest = ReturnType<typeof readSetupRequest>;

/** The checked part of a first-run request. The order of these readers decides which error is reported first. */
export function readSetupRequest(body: Fields) {
  return { ...readRegion(body), owner: readOwner(body), ...readPins(body), ...readKindOfShop(body) };
}

/** The first of the values that is not empty, as trimmed text. */
export function firstText(...values: unknown[]): string {
  // Trimming follows the choice: null, '' and 0 are passed over, but a text of spaces is chosen
  // and comes out as ''.
  return toText(values.find(Boolean) ?? '').trim();
}

function readRegion(body: Fields) {
  const country = readCountry(body.country);
  // The country's own currency and timezone stand in only for absent values. A null is not
  // replaced and has to face the checks below.
  const { currency: givenCurrency = country.currency, timezone = country.timezone } = body;
  const currency = normalizeSupportedCurrencyCode(givenCurrency) ?? refuse(400, 'Invalid currency');
  if (!isValidTimeZone(timezone)) throw new Refusal(400, 'Invalid timezone');
  // The phone is optional: with neither field filled in, it is stored as ''.
  const phone = readBusinessPhone(firstText(body.business_phone, body.phone), country.code);
  return { country, currency, timezone, phone };
}

function readCountry(code: unknown): CountryProfile {
  return (typeof code === 'string' ? getCountryByCode(code) : undefined) ?? refuse(400, 'A valid country is required');
}

function readOwner(body: Fields) {
  const name = firstText(body.name);
  const email = normalizeEmail(body.email);
  if (!name || !email || !body.password) throw new Refusal(400, 'Name, email, and password are required');
  // Comes before the email format, so a request with both wrong hears about the password first.
  const password = readNewPassword(body.password);
  if (!isValidEmail(email)) throw new Refusal(400, 'A valid email is required');
  // Only the boolean true counts as acceptance; 'true' or 1 is refused.
  if (body.terms_accepted !== true) {
    const message = 'You must accept the Terms and Conditions, Privacy Policy, and No Warranty Disclaimer to continue.';
    throw new Refusal(400, message);
  }
  return { name, email, password };
}

/** Without secure storage there is nowhere to keep a Master PIN, and setup goes on without one. */
function readPins(body: Fields) {
  const masterPin = isMasterPinAvailable() ? pinText(body.master_pin) : undefined;
  // Undefined stands for no secure storage and skips the check. Where there is storage, a missing
  // PIN is refused like a malformed one.
  if (masterPin !== undefined && !isMasterPinFormat(masterPin)) {
    throw new Refusal(400, 'A 4-digit Master PIN is required to complete setup');
  }
  const approvalPin = pinText(body.owner_approval_pin);
  if (!isStaffPin(approvalPin)) throw new Refusal(400, 'A 4-6 digit owner Approval PIN is required to complete setup');
  // Both sides go through `pinText`, so the comparison is between values of the same form.
  if (pinText(body.owner_approval_pin_confirmation) !== approvalPin)
    throw new Refusal(400, 'Owner Approval PINs do not match');
  return { masterPin, approvalPin };
}

function readKindOfShop(body: Fields) {
  const businessType = firstText(body.business_type, 'restaurant');
  // The profile and the service model may come in any case, so 'Demo' is read as 'demo'. The
  // business type is compared as it was sent.
  const profile = firstText(body.setup_profile, 'express').toLowerCase();
  const serviceModel = firstText(body.service_model, 'qsr').toLowerCase();
  if (!isOneOf(VALID_BUSINESS_TYPES, businessType))
    throw new Refusal(400, 'Harbrin setup only supports restaurant businesses');
  if (!isOneOf(VALID_SETUP_PROFILES, profile)) throw new Refusal(400, 'Invalid setup profile');
  if (!isOneOf(VALID_SERVICE_MODELS, serviceModel)) throw new Refusal(400, 'Invalid service model');
  return { businessType, profile, serviceModel };
}
