/*
 * Gives the Drive code its public Google endpoints and the replacement boundary its Drive link.
 */
import { driveLink } from '../../backup/boundary/drive-link.ts';
import { googleEndpoints, PUBLIC_GOOGLE } from '../../links/drive/google/endpoints.ts';
import { googleDrive, googleDriveLink } from '../../links/drive/service.ts';
import { on } from '../../shop/events.ts';

export function wireDrive(): void {
  googleEndpoints.provide(PUBLIC_GOOGLE);
  driveLink.provide(googleDriveLink);
  on('offlineModeSwitched', ({ offline }) => {
    // Only the switch to offline acts; the switch back calls nothing here.
    if (offline) googleDrive.suspendForOfflineMode();
  });
}
