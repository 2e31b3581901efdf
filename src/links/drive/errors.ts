import { log } from '../../platform/log.ts';
import { CodedError, errorCode, errorMessage } from '../../rules/errors.ts';
import { fieldsOf, isList, isOneOf, isSafeInteger, parseJson } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';

/** The only error codes that a client sees, each with its HTTP status. */
const SAFE_ERROR_MESSAGES = {
  configuration_unavailable: 409,
  secure_storage_unavailable: 409,
  not_connected: 409,
  reauth_required: 409,
  warning_acknowledgement_required: 400,
  destination_required: 409,
  destination_invalid: 409,
  permission_denied: 403,
  offline: 503,
  rate_limited: 503,
  quota_exceeded: 502,
  local_snapshot_failed: 502,
  local_file_missing: 502,
  upload_failed: 502,
  duplicate_upload: 502,
  preferences_invalid: 400,
  restore_validation_failed: 400,
  restore_failed: 502,
  retention_pending: 502,
  conflict: 409,
  cancelled: 502,
  menu_pdf_invalid: 400,
  menu_pdf_too_large: 413,
  menu_not_published: 404,
  menu_file_invalid: 409,
  unknown: 502,
} as const;

export type DriveErrorCode = keyof typeof SAFE_ERROR_MESSAGES;

const NETWORK_CODES = ['ECONNRESET', 'ETIMEDOUT', 'EAI_AGAIN', 'ENETUNREACH', 'ENOTFOUND'];
const PASSING_STATUSES = [408, 500, 502, 503, 504];
const MAX_REASON_CHARS = 300;

export class DriveError extends Error {
  /** The underlying causes, for the log only. */
  readonly reasons: readonly string[];

  constructor(
    readonly code: DriveErrorCode,
    readonly retryable = false,
    /** The underlying error, or a short message. */
    cause?: unknown,
  ) {
    super(code);
    this.reasons = reasonsOf(cause);
  }
}

/** The folder was deleted or trashed, so another may take its place. */
export class MissingDestinationError extends DriveError {
  readonly destination_missing = true;

  constructor(cause: unknown) {
    super('destination_invalid', false, cause);
  }
}

/** An answer of Google's that was no success, in the shape in which the client library reports its own. */
export class ProviderError extends Error {
  constructor(
    message: string,
    readonly response: { status: number; data?: unknown },
  ) {
    super(message);
  }
}

export function fail(code: DriveErrorCode, cause?: unknown): never {
  throw new DriveError(code, false, cause);
}

export function logDriveFailure(work: string, { code, reasons }: DriveError): void {
  if (code !== 'cancelled') log.error(`[Google Drive] ${work} failed: ${[...new Set([code, ...reasons])].join(': ')}`);
}

/** Keeps only messages and statuses: the library's errors also hold the request, and with it the token. */
function reasonsOf(cause: unknown): readonly string[] {
  if (!cause) return [];
  if (cause instanceof DriveError) return cause.reasons;
  const status = providerStatus(cause);
  const message = shortened(errorMessage(cause)) || errorCode(cause);
  const reason = [status && `HTTP ${status}`, message].filter(Boolean).join(' ');
  const { cause: deeper } = fieldsOf(cause);
  // The library's error for a refusal has Google's answer as its cause.
  return [reason, ...refusalReasons(cause), ...(deeper instanceof Error ? reasonsOf(deeper) : [])];
}

/** Why Google refused: Drive gives a message and a reason, and the sign-in a description. */
function refusalReasons(refused: unknown): string[] {
  const { data } = fieldsOf(fieldsOf(refused).response);
  const { error, error_description } = fieldsOf(parseJson(data) ?? data);
  const { message, errors, details } = fieldsOf(error);
  const named = [errors, details].filter(isList).flat();
  const reasons = [error, error_description, message, ...named.map((each) => fieldsOf(each).reason)];
  const texts = reasons.filter((reason) => typeof reason === 'string').map(shortened);
  return texts.filter((text) => text && text !== shortened(errorMessage(refused)));
}

function shortened(text: string): string {
  return text.replace(/\s+/g, ' ').slice(0, MAX_REASON_CHARS);
}

export function createDriveShutdownError(label: string, timedOut = false): CodedError {
  return timedOut
    ? new CodedError('ERR_SHUTDOWN_TIMEOUT', `${label} timed out during shutdown`)
    : new CodedError('ERR_SHUTDOWN_ABORTED', `${label} cancelled during shutdown`);
}

export function getGoogleDriveErrorCode(error: unknown): DriveErrorCode {
  const code = errorCode(error);
  if (isDriveErrorCode(code)) return code;
  const { name } = fieldsOf(error);
  if (code === 'ERR_SHUTDOWN_ABORTED' || name === 'AbortError') return 'cancelled';
  if (isOneOf(NETWORK_CODES, code)) return 'offline';

  const status = providerStatus(error);
  if (status === 401) return 'reauth_required';
  if (status === 429) return 'rate_limited';
  if (status === 507) return 'quota_exceeded';

  const message = errorMessage(error);
  const body = refusalText(error);
  if (/invalid_grant|revoked/i.test(message)) return 'reauth_required';
  if (/quota|storage/i.test(message) || /quota|storage|dailylimit|ratelimit/i.test(body)) return 'quota_exceeded';
  if (status === 403) return 'permission_denied';
  return /timeout|econn|enotfound|network/i.test(message) ? 'offline' : 'unknown';
}

export function classifyDriveError(error: unknown): DriveError {
  if (isExpectedShutdownCancellation(error)) return new DriveError('cancelled');
  const code = getGoogleDriveErrorCode(error);
  const retryable =
    fieldsOf(error).retryable === true ||
    code === 'offline' ||
    code === 'rate_limited' ||
    isOneOf(PASSING_STATUSES, providerStatus(error)) ||
    isRenewedTokenRefused(error);
  return new DriveError(code, retryable, error);
}

/**
 * A request that gets 401 has been sent with a renewed token, so the sign-in itself is good. When it is the renewal that
 * gets 401, the answer names its error by a mere text.
 */
function isRenewedTokenRefused(error: unknown): boolean {
  const { data } = fieldsOf(fieldsOf(error).response);
  return providerStatus(error) === 401 && typeof fieldsOf(data).error !== 'string';
}

/** Drive has no room for the file. "quota_exceeded" may also mean too many requests. */
export function isOutOfSpace(error: unknown): boolean {
  return providerStatus(error) === 507 || refusalText(error).includes('storageQuotaExceeded');
}

export function googleDriveErrorResponse(error: unknown): Refusal {
  const code = getGoogleDriveErrorCode(error);
  return new Refusal(SAFE_ERROR_MESSAGES[code], code);
}

export function isMissingDestinationError(error: unknown): boolean {
  return fieldsOf(error).destination_missing === true || providerStatus(error) === 404;
}

function isExpectedShutdownCancellation(error: unknown): boolean {
  if (error instanceof AggregateError) {
    return error.errors.length > 0 && error.errors.every(isExpectedShutdownCancellation);
  }
  return isOneOf(['ERR_SHUTDOWN_ABORTED', 'ABORT_ERR'], errorCode(error)) || fieldsOf(error).name === 'AbortError';
}

function isDriveErrorCode(value: unknown): value is DriveErrorCode {
  return typeof value === 'string' && Object.hasOwn(SAFE_ERROR_MESSAGES, value);
}

function refusalText(error: unknown): string {
  return JSON.stringify(fieldsOf(fieldsOf(error).response).data ?? '');
}

function providerStatus(error: unknown): number | undefined {
  const { response, status } = fieldsOf(error);
  return [fieldsOf(response).status, status].find(isSafeInteger);
}
