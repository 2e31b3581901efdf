import {
  registerDatabaseMaintenanceEndListener,
  registerDatabaseMaintenanceStartListener,
} from '../../db/admission.ts';
import { isDiagnosticsTransmissionEnabled } from '../../db/switches.ts';
import { runBackground, shutdownSignal } from '../../shop/diagnostics/background.ts';
import {
  pauseDiagnosticsDelivery,
  reloadDiagnosticsDelivery,
  setDiagnosticsConsent,
} from '../../shop/diagnostics/delivery.ts';
import { on } from '../../shop/events.ts';

export function wireDiagnostics(): void {
  on('settingWritten', ({ key }) => {
    if (key !== 'diagnostics_consent' && key !== 'diagnostics_transmission_enabled') return;
    runBackground(setDiagnosticsConsent(isDiagnosticsTransmissionEnabled(), shutdownSignal), 'diagnostics consent');
  });
  on('offlineModeSwitched', reloadDiagnosticsDelivery);
  on('setupCompleted', reloadDiagnosticsDelivery);
  registerDatabaseMaintenanceStartListener(pauseDiagnosticsDelivery);
  registerDatabaseMaintenanceEndListener(reloadDiagnosticsDelivery);
}
