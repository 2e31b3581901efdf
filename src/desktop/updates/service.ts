/** The settings of `electron-updater`. Its checksum and signature checks stay on, as they are by default. */
import updater, { type CancellationToken } from 'electron-updater';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { isRecord } from '../../rules/fields.ts';
import { prereleaseChannelOf, resolveUpdateChannel } from './states.ts';

/** The name of the feed's default channel. The updater refuses to go back to no name once it has had one. */
const STABLE_CHANNEL = 'latest';

/** The package makes its updater when this property is first read, so it cannot be imported by name. */
export const updateService = () => updater.autoUpdater;
export const createCancellationToken = () => new updater.CancellationToken();

export function configureAutoUpdaterChannel(betaOptIn: boolean): void {
  const buildChannel = prereleaseChannelOf(host().version);
  const { channel, allowPrerelease, allowDowngrade } = resolveUpdateChannel(buildChannel, betaOptIn);
  const service = updateService();
  // Setting the channel switches downgrades on, so it comes first.
  service.channel = channel ?? STABLE_CHANNEL;
  service.allowPrerelease = allowPrerelease;
  service.allowDowngrade = allowDowngrade;
  if (channel) log.info(`[Update] Opted into ${channel} release channel`);
  else if (buildChannel) log.warn(`[Update] Unsupported prerelease channel ${buildChannel}; using stable updates only`);
}

/** The updater offers no way to cancel a check, so each request that it makes during one is tied to the check's token. */
export function linkUpdateCheckRequests(getCheckToken: () => CancellationToken | undefined): void {
  const executor: unknown = Reflect.get(updateService(), 'httpExecutor');
  if (!isRecord(executor) || typeof executor.request !== 'function') {
    log.warn('[Update] Updater HTTP executor unavailable; Offline mode cannot abort checks');
    return;
  }
  const request = executor.request.bind(executor);
  executor.request = (options: unknown, token = createCancellationToken(), ...rest: unknown[]) => {
    const checkToken = getCheckToken();
    if (checkToken) token.parent = checkToken;
    return request(options, token, ...rest);
  };
}
