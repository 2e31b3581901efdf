import { isDatabaseMaintenanceActive } from '../../db/maintenance/admission.ts';
import { log } from '../../platform/log.ts';
import { printLabel } from '../../print/labels/catalogue.ts';
import { getRestockReport } from '../../shop/purchasing/restock.ts';
import { renderRestockText } from '../../shop/purchasing/restock-text.ts';
import { resolveReportLanguage } from '../../shop/settings/report-language.ts';
import { redactedErrorText } from './errors.ts';
import { enqueueTelegramMessage } from './outbox.ts';
import { telegramSender, tryLowStockCheck } from './sender.ts';
import { isNoticeActive } from './settings.ts';

const LOW_STOCK_CHECK_DELAY_MS = 1000;

let scheduledCheck: NodeJS.Timeout | undefined;

/** Called after every write, so it only arms a timer; a burst of writes costs one check. */
export function scheduleLowStockCheck(): void {
  scheduledCheck ??= setTimeout(() => {
    scheduledCheck = undefined;
    if (!isDatabaseMaintenanceActive() && tryLowStockCheck() > 0) telegramSender.kick();
  }, LOW_STOCK_CHECK_DELAY_MS).unref();
}

export function stopTelegram(): Promise<void> {
  clearTimeout(scheduledCheck);
  scheduledCheck = undefined;
  return telegramSender.stop();
}

/** Waits a turn, so that building the list can neither delay the close nor fail it. */
export function notifyShiftClosed(sessionId: number): void {
  setImmediate(() => {
    try {
      if (enqueueShiftCloseReport(sessionId) !== null) telegramSender.kick();
    } catch (error) {
      log.error('[Telegram] Could not queue the shift-close list:', redactedErrorText(error));
    }
  });
}

function enqueueShiftCloseReport(sessionId: number): number | null {
  if (!isNoticeActive('shiftClose')) return null;
  const report = getRestockReport();
  if (report.item_count === 0) return null;
  const language = resolveReportLanguage();
  return enqueueTelegramMessage({
    kind: 'shift_close',
    dedupeKey: `shift_close:${sessionId}`,
    payload: `${printLabel(language, 'print.restock.shiftClosed')}\n\n${renderRestockText(report, language)}`,
  });
}
