import { powerMonitor } from 'electron';
import { log } from '../../platform/log.ts';
import { triggerScheduledOrderSweep } from '../../shop/scheduling/release-sweep.ts';
import { liveMainWindow } from '../windows/current.ts';

const DISPLAY_WAKE_MS = 1000;

/** Orders may have fallen due during the sleep, and some displays wake up to a blank window. */
export function registerPowerMonitorRecovery(): void {
  powerMonitor.on('resume', () => {
    log.debug('[Window] System resumed from sleep, forcing repaint');
    void triggerScheduledOrderSweep('resume');
    setTimeout(forceRepaint, DISPLAY_WAKE_MS);
  });
}

function forceRepaint(): void {
  const window = liveMainWindow();
  if (!window?.isVisible()) return;
  const [width = 0, height = 0] = window.getSize();
  window.setSize(width + 1, height);
  window.setSize(width, height);
}
