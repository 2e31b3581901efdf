import { errorCode } from '../../rules/errors.ts';
import { type Fields, trimmedText } from '../../rules/fields.ts';
import { Refusal, refuse } from '../../rules/refusal.ts';
import { isSupportedCurrencyCode } from '../../rules/regional/currencies.ts';
import { completeReplacement, withReplacementBoundary } from '../boundary/replacement.ts';
import { reportFailure, requireTypedPhrase } from '../failures.ts';
import { NoRoomRefusal } from '../files/disk.ts';
import { isLocalBackupEnabled, retainBackupLocally, setLocalBackupEnabled } from '../local/service.ts';
import { getCurrencyResetImpact, resetDatabaseForCurrencyChange } from './currency.ts';
import { type ResetResult, resetDatabaseWithBackup } from './reset.ts';

/** The two resets, each with all that goes around it. The caller has checked the Master PIN. */

export const INITIALIZE_CONFIRM_PHRASE = 'INITIALIZE';

const CURRENCY_CHANGED = 'The active currency changed. Reload settings and try again.';

/** Wipes the shop. The caller has checked the typed phrase, so an unresolved earlier boundary may be discarded. */
export function initializeDatabase(signal?: AbortSignal) {
  return withReplacementBoundary(
    async () => {
      const { backupPath, localBackupFailed } = await keepingLocalCopy(() => resetDatabaseWithBackup(signal));
      return { success: true, backupPath, ...completeReplacement(), localBackupFailed: await localBackupFailed };
    },
    { discardUnresolvedBoundary: true },
  );
}

export async function changeCurrency(request: Fields, signal?: AbortSignal) {
  const currency = trimmedText(request.currency).toUpperCase();
  if (!isSupportedCurrencyCode(currency)) refuse(400, 'Invalid or unsupported currency');
  const { currentCurrency } = getCurrencyResetImpact();
  if (!currentCurrency) refuse(409, 'Store currency is not configured');
  if (currency === currentCurrency) refuse(409, 'The selected currency is already active');
  if (request.current_currency !== currentCurrency) refuse(409, CURRENCY_CHANGED);
  requireTypedPhrase(request.confirmation_phrase, `CHANGE TO ${currency}`);

  try {
    return await withReplacementBoundary(async () => {
      const reset = await keepingLocalCopy(() => resetDatabaseForCurrencyChange(currency, currentCurrency, signal));
      const { backupPath, localBackupFailed } = reset;
      const cleanupPending = completeReplacement().cleanupPending || reset.cleanupPending;
      return { success: true, currency, backupPath, cleanupPending, localBackupFailed: await localBackupFailed };
    });
  } catch (error) {
    if (errorCode(error) === 'ERR_CURRENCY_CHANGED') throw new Refusal(409, CURRENCY_CHANGED);
    if (error instanceof NoRoomRefusal) throw error;
    throw reportFailure('[DB Tools] currency reset error:', error, 'Currency reset failed');
  }
}

/**
 * Puts the safety backup where the owner can find it, unless they have switched such copies off. The copy may take a
 * while, so its outcome is a promise, to be awaited once the replacement is complete.
 */
async function keepingLocalCopy(reset: () => Promise<ResetResult>) {
  const wasEnabled = isLocalBackupEnabled();
  const result = await reset();
  if (!wasEnabled) setLocalBackupEnabled(false);
  return { ...result, localBackupFailed: wasEnabled && retainBackupLocally(result.backupPath).then((path) => !path) };
}
