/*
 * Applies a write to either diagnostics setting to the delivery code. The event is only the
 * trigger: the value passed on is read afresh, and the work runs in the background with the
 * shutdown signal.
 */
import { isDiagnosticsTransmissionEnabled } from '../../db/settings/switches.ts';
import { runBackground, shutdownSignal } from '../../shop/diagnostics/background.ts';
import { setDiagnosticsConsent } from '../../shop/diagnostics/delivery.ts';
import { on } from '../../shop/events.ts';

export function wireDiagnostics(): void {
  on('settingWritten', ({ key }) => {
    if (key !== 'diagnostics_consent' && key !== 'diagnostics_transmission_enabled') return;
    runBackground(setDiagnosticsConsent(isDiagnosticsTransmissionEnabled(), shutdownSignal), 'diagnostics consent');
  });
}
