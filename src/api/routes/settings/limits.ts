import { envInteger } from '../../../platform/environment.ts';
import { isAllowedPrivateIp } from '../../../platform/ip-addresses.ts';
import { clientAddress } from '../../http/client-address.ts';
import { requestLimit } from '../../http/request-limit.ts';

/** The shop's own screens read settings at every start, so only outside addresses are limited. */
export const settingsReadRateLimit = requestLimit({
  limit: envInteger('MIREL_SETTINGS_READ_RATE_LIMIT_MAX', 120),
  keyGenerator: clientAddress,
  skip: (req) => isAllowedPrivateIp(clientAddress(req)),
});

export const settingsWriteRateLimit = requestLimit({
  limit: envInteger('MIREL_SETTINGS_WRITE_RATE_LIMIT_MAX', 60),
  keyGenerator: clientAddress,
});
