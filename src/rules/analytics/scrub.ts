/** The one gate through which every analytics event passes, the register's and the screens' alike. */
import { type Fields, fieldsOf, isRecord, toText, withoutFields } from '../fields.ts';
import {
  ACCOUNT_KEYS,
  API_FAILURE_KEYS,
  CONTEXT_KEYS,
  isPostHogCapturePoint,
  OPAQUE_REFERENCE_KEYS,
  PAGE_VIEW_KEYS,
  POSTHOG_PERSON_KEYS,
  POSTHOG_USAGE_EVENTS,
  POSTHOG_USAGE_PROPERTY_KEYS,
  type PostHogCapturePoint,
} from './allow-list.ts';
import { scrubExceptionList } from './exceptions.ts';
import { scrubPathname } from './paths.ts';
import { allowedProperties, definedOnly, textMatching } from './values.ts';

/**
 * The fields are unknown because nothing has checked them yet. The distinct id may come in either
 * spelling or inside the properties, and isFromAccount looks at all three places.
 */
export interface AnalyticsEvent {
  event?: unknown;
  properties?: unknown;
  distinctId?: unknown;
  distinct_id?: unknown;
  $set?: unknown;
  $set_once?: unknown;
  $unset?: unknown;
}

/**
 * The flags are read separately: exceptions depend on allowExceptions and may pass while
 * telemetryEnabled is false.
 */
export interface ScrubOptions {
  /** The sharing level is not "off". */
  telemetryEnabled: boolean;
  /** The sharing level is "full". */
  accountLinked: boolean;
  /** Diagnostics transmission is on. */
  allowExceptions: boolean;
  /** For an exception that names no capture point. */
  defaultCapturePoint?: PostHogCapturePoint;
}

/**
 * The three person fields go from the top level; what may be sent of $set comes back inside the
 * properties.
 */
type Scrubbed<Event> = Omit<Event, '$set' | '$set_once' | '$unset'> & { properties: Fields };

const DISTINCT_ID = /^(?:(?:acct|inst)_[0-9a-f]{16}|anon_[0-9a-f-]{36})$/;

/** The event as it may leave the machine, or null when it must not. */
export function scrubPostHogEvent<Event extends AnalyticsEvent>(
  event: Event | null | undefined,
  options: ScrubOptions,
): Scrubbed<Event> | null {
  if (!event || typeof event.event !== 'string') return null;
  // An event under an account id is refused whole. This comes before the filtering, which would
  // let such an id through as an ordinary client value.
  if (!options.accountLinked && (event.event === '$create_alias' || isFromAccount(event))) return null;
  const properties = scrubAllowed(event.event, fieldsOf(event.properties), fieldsOf(event.$set), options);
  if (!properties) return null;
  const { $set, $set_once, $unset, ...rest } = event;
  // The filtered properties must follow the spread, because rest still holds the raw ones and the
  // later key wins.
  return { ...rest, properties: options.accountLinked ? properties : withoutAccount(properties) };
}

function isFromAccount({ distinctId, distinct_id, properties }: AnalyticsEvent): boolean {
  return [distinctId, distinct_id, fieldsOf(properties).distinct_id].some((id) => textMatching(/^acct_/, id));
}

function scrubAllowed(name: string, source: Fields, personChanges: Fields, options: ScrubOptions): Fields | null {
  const { telemetryEnabled, allowExceptions } = options;
  // Person updates and exceptions are decided before the telemetry check, so they can pass at
  // "off", in reduced form. Moving that check up would silence both.
  if (name === '$identify' || name === '$set') return scrubPersonUpdate(source, personChanges, telemetryEnabled);
  if (name === '$exception') return allowExceptions ? scrubException(source, options) : null;
  if (!telemetryEnabled) return null;
  if (name === '$create_alias') return scrubAlias(source);
  if (name === '$pageview') return scrubPageview(source);
  if (!POSTHOG_USAGE_EVENTS.includes(name)) return null;
  return allowedProperties(source, [...CONTEXT_KEYS, ...POSTHOG_USAGE_PROPERTY_KEYS]);
}

function scrubAlias(source: Fields): Fields | null {
  const ids = { distinct_id: toText(source.distinct_id), alias: toText(source.alias) };
  // One unfit id refuses the whole event, since an alias needs both of its sides.
  if (!Object.values(ids).every((id) => DISTINCT_ID.test(id))) return null;
  return typeof source.token === 'string' ? { ...ids, token: source.token } : ids;
}

function scrubPersonUpdate(source: Fields, personChanges: Fields, telemetryEnabled: boolean): Fields {
  // For a key present in both places, the value from the event's top level replaces the one from
  // the properties.
  const person = {
    ...allowedProperties(fieldsOf(source.$set), POSTHOG_PERSON_KEYS),
    ...allowedProperties(personChanges, POSTHOG_PERSON_KEYS),
  };
  // With telemetry off the person data is left out, but the update still goes with its id and
  // token. The pattern /./s accepts any text that is not empty.
  return definedOnly({
    distinct_id: textMatching(/./s, source.distinct_id),
    token: textMatching(/./s, source.token),
    $geoip_disable: source.$geoip_disable === true || undefined,
    $set: telemetryEnabled && Object.keys(person).length > 0 ? person : undefined,
  });
}

function scrubPageview(source: Fields): Fields | null {
  // The current URL is used only when $pathname is null or undefined. A $pathname that fails
  // scrubbing refuses the event and is not replaced by the URL.
  const path = scrubPathname(source.$pathname ?? source.$current_url);
  if (!path) return null;
  return { ...allowedProperties(source, [...CONTEXT_KEYS, ...PAGE_VIEW_KEYS]), $pathname: path, $current_url: path };
}

function scrubException(source: Fields, { telemetryEnabled, defaultCapturePoint }: ScrubOptions): Fields | null {
  // A capture point that is present but unknown is not replaced by the default, so the event is
  // refused.
  const capturePoint = source.capture_point ?? defaultCapturePoint;
  if (!isPostHogCapturePoint(capturePoint)) return null;
  const exceptions = scrubExceptionList(source.$exception_list);
  // The route, method and status of a request are kept for "api-5xx" only. The first exception
  // exists even for an empty list, so the type is set.
  const properties = definedOnly({
    ...allowedProperties(source, capturePoint === 'api-5xx' ? [...CONTEXT_KEYS, ...API_FAILURE_KEYS] : CONTEXT_KEYS),
    capture_point: capturePoint,
    $exception_list: exceptions,
    $exception_type: exceptions[0]?.type,
    $exception_message: exceptions[0]?.value,
    $exception_level: textMatching(/^[a-z]{1,10}$/, source.$exception_level),
  });
  return telemetryEnabled ? properties : withoutFields(properties, OPAQUE_REFERENCE_KEYS);
}

function withoutAccount(properties: Fields): Fields {
  const { $set } = properties;
  // Both the properties and the nested $set can hold the email and store_ref, so both are
  // filtered. Without a $set record the spread adds nothing, and no empty key appears.
  return {
    ...withoutFields(properties, ACCOUNT_KEYS),
    ...(isRecord($set) && { $set: withoutFields($set, ACCOUNT_KEYS) }),
  };
}
