import type { auth, drive_v3 } from '@googleapis/drive';
import { googleEndpoints } from './endpoints.ts';
import { boundedFetch } from './transport.ts';

export const AUTHORIZATION_PATH = '/o/oauth2/v2/auth';

export type OAuthClient = InstanceType<typeof auth.OAuth2>;
export type DriveItem = drive_v3.Schema$File;

export interface ClientCredentials {
  readonly clientId: string;
  readonly clientSecret: string;
}

/** One operation's access to the owner's Drive. Its requests end when the operation is aborted. */
export interface DriveClient {
  readonly files: drive_v3.Resource$Files;
  readonly permissions: drive_v3.Resource$Permissions;
  readonly oauth: OAuthClient;
  /** This installation's marker. */
  readonly marker: string;
  readonly signal: AbortSignal;
}

/** Most shops never link a Drive, so the library is loaded on first use. */
const library = () => import('@googleapis/drive');

export async function createOAuthClient(credentials: ClientCredentials, signal: AbortSignal): Promise<OAuthClient> {
  const { auth } = await library();
  const { authorization, oauth } = googleEndpoints.get();
  const client: OAuthClient = new auth.OAuth2({
    ...credentials,
    endpoints: { oauth2AuthBaseUrl: authorization + AUTHORIZATION_PATH, oauth2TokenUrl: `${oauth}/token` },
    // The link decides itself what to try again and when. The library's own retries would multiply the time limit.
    transporterOptions: {
      fetchImplementation: renewingToken(boundedFetch(signal), () => client),
      retryConfig: { retry: 0 },
    },
  });
  return client;
}

/**
 * A `fetch` that renews an access token when Google refuses it, and sends the request once more. That happens to tokens
 * that should still be good, for instance when the clock was wrong on the day they were issued.
 */
export function renewingToken(send: typeof fetch, client: () => OAuthClient): typeof fetch {
  return async (url, init) => {
    const response = await send(url, init);
    const headers = new Headers(init?.headers);
    if (response.status !== 401 || !headers.has('Authorization')) return response;
    await response.body?.cancel();
    const { credentials } = await client().refreshAccessToken();
    headers.set('Authorization', `Bearer ${credentials.access_token}`);
    return send(url, { ...init, headers });
  };
}

export async function createDriveClient(oauth: OAuthClient, marker: string, signal: AbortSignal): Promise<DriveClient> {
  const { drive } = await library();
  const { files, permissions } = drive({ version: 'v3', auth: oauth, rootUrl: googleEndpoints.get().api });
  return { files, permissions, oauth, marker, signal };
}
