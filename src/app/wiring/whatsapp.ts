/*
 * Supplies the WhatsApp link with its timing and its client library, lends its Z report claim to
 * the day close, and starts its messages on shop events: paid bills, closed days and closed
 * shifts.
 */
import { triggerBillPaidAutomation } from '../../links/whatsapp/automation/bill-paid.ts';
import { clientLibraryLoader } from '../../links/whatsapp/client.ts';
import { initFromDb, suspendForOfflineMode } from '../../links/whatsapp/lifecycle.ts';
import { SYSTEM_TIMING, timing } from '../../links/whatsapp/timing.ts';
import { claimDayCloseZReportAttempt, triggerDayCloseZReport } from '../../links/whatsapp/z-report.ts';
import { zReportClaim } from '../../shop/closing/day-close.ts';
import { on } from '../../shop/events.ts';

export function wireWhatsApp(): void {
  timing.provide(SYSTEM_TIMING);
  // The import sits inside the loader, so wiring alone does not load the library module; the first
  // call does.
  clientLibraryLoader.provide(async () => (await import('../../links/whatsapp/baileys.ts')).baileysLibrary());
  zReportClaim.provide(claimDayCloseZReportAttempt);

  on('offlineModeSwitched', ({ offline }) => (offline ? suspendForOfflineMode() : initFromDb()));
  on('billPaid', ({ billId, pointsEarned }) => triggerBillPaidAutomation(billId, { pointsEarned }));
  // A closed day passes along the message id claimed for it; a closed shift, below, passes only
  // its closure id.
  on('dayClosed', ({ closureId, claimedMessageId }) => triggerDayCloseZReport(closureId, claimedMessageId));
  on('shiftClosed', ({ closureId }) => triggerDayCloseZReport(closureId));
}
