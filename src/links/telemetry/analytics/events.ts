/** What the register itself sends to PostHog. Nothing here throws or waits. */
import type { PostHogCapturePoint } from '../../../rules/analytics/allow-list.ts';
import { redactExceptionMessage, sanitizeErrorName, stackFrameLines } from '../../../rules/analytics/exceptions.ts';
import { type Fields, fieldsOf } from '../../../rules/fields.ts';
import { stopPostHog, withAnalytics } from './client.ts';
import { invalidatePostHogConsentCache } from './consent.ts';
import { markAliased, pendingAlias } from './identity.ts';
import { readPersonProperties, readSuperProperties } from './properties.ts';

/** Updates the PostHog person to match the sharing level, or stops the client when nothing may be sent any more. */
export function syncPostHogIdentity(): void {
  invalidatePostHogConsentCache();
  let permitted = false;
  withAnalytics((send, consent) => {
    permitted = true;
    if (consent.level === 'off') return;
    const { distinctId, identified } = consent.identity;
    const alias = pendingAlias(consent.identity);
    if (alias) {
      send((client) => client.alias({ distinctId, alias }));
      markAliased(consent.identity);
    }
    const properties = { $set: readPersonProperties(consent) };
    send((client) => client.capture({ distinctId, event: identified ? '$identify' : '$set', properties }));
  });
  if (!permitted) void stopPostHog({ flush: false });
}

export function capturePostHogUsage(event: string, given: Fields = {}): void {
  withAnalytics((send, consent) => {
    if (consent.level === 'off') return;
    const properties = { ...readSuperProperties(consent), ...given };
    send((client) => client.capture({ distinctId: consent.identity.distinctId, event, properties }));
  });
}

export function capturePostHogException(capturePoint: PostHogCapturePoint, thrown: unknown, given: Fields = {}): void {
  withAnalytics((send, consent) => {
    if (!consent.diagnosticsEnabled) return;
    const error = scrubbedError(fieldsOf(thrown));
    const properties = {
      ...readSuperProperties(consent),
      ...(consent.level === 'off' && { $process_person_profile: false }),
      ...given,
      capture_point: capturePoint,
    };
    send((client) => client.captureException(error, { distinctId: consent.identity.distinctId, properties }));
  });
}

/** `route` is the pattern that matched. No parameter, query or body of the request is included. */
export function capturePostHogApiFailure(method: string, route: string, status: number): void {
  const error = { name: 'ApiServerError', message: `${method} ${route}` };
  capturePostHogException('api-5xx', error, { http_method: method, http_route: route, http_status: status });
}

/** A stack begins with the message, so it is built anew from the redacted one. */
function scrubbedError({ name, message, stack }: Fields): Error {
  const error = new Error(redactExceptionMessage(message));
  error.name = sanitizeErrorName(name, stack);
  error.stack = [error.toString(), ...stackFrameLines(stack)].join('\n');
  return error;
}
