/*
 * Obtains the owner's consent through the system browser and returns the code that can be
 * exchanged for tokens. A temporary HTTP server on the loopback address receives the redirect,
 * while a random state and a PKCE pair tie the answer to this run. One promise gathers the
 * possible ends: callback, timeout, abort, or a failure to listen or open the browser. The server
 * lives no longer than that wait.
 */
import { createHash, randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { secretsMatch } from '../../../platform/digest.ts';
import { host } from '../../../platform/host.ts';
import { isSafeExternalUrl } from '../../../rules/allowed-urls.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import { createDriveShutdownError, DriveError } from '../errors.ts';
import { AUTHORIZATION_PATH, type OAuthClient } from '../google/client.ts';
import { googleEndpoints } from '../google/endpoints.ts';

/** Covers only the files that were created through this OAuth client. */
const DRIVE_FILE_SCOPE = 'https://www.googleapis.com/auth/drive.file';
const LOOPBACK = '127.0.0.1';
const CALLBACK_PATH = '/oauth2callback';
const LOOPBACK_TIMEOUT_MS = 5 * MINUTE_MS;

const CONNECTED = 'Google Drive connected. Close this window and return to Harbrin.';
const NOT_CONNECTED = 'Google Drive connection failed. Close this window and return to Harbrin.';

/** What is exchanged for the tokens. */
export interface Consent {
  readonly code: string;
  readonly redirect_uri: string;
  readonly codeVerifier: string;
}

type ConsentOptions = NonNullable<Parameters<OAuthClient['generateAuthUrl']>[0]>;

/** Sends the owner to Google's consent page, and waits on the loopback address for the browser to come back. */
export async function runLoopbackFlow(oauth: OAuthClient, signal: AbortSignal): Promise<Consent> {
  const cancelled = createDriveShutdownError('Google Drive connection');
  if (signal.aborted) throw cancelled;
  // Sent with the consent request and expected back in the callback, which shows that the answer
  // belongs to this run.
  const state = randomBytes(32).toString('base64url');
  const { verifier, challenge } = createPkcePair();
  const server = createServer();
  let timer: NodeJS.Timeout | undefined;
  let onAbort = () => {};
  try {
    return await new Promise<Consent>((resolve, reject) => {
      // A refused or unfinished consent asks for a new sign-in, while a failure to listen or to
      // open the browser is reported as offline. The first outcome wins, since a promise settles
      // once.
      const refuse = () => reject(new DriveError('reauth_required'));
      const giveUp = () => reject(new DriveError('offline'));
      // Unref keeps the waiting timer from holding the process open.
      timer = setTimeout(refuse, LOOPBACK_TIMEOUT_MS).unref();
      onAbort = () => reject(cancelled);
      // Nothing is awaited between the check at the top and this line, so an abort cannot slip
      // past both.
      signal.addEventListener('abort', onAbort);
      // Port 0 lets the system pick a free port, which is known only once the server listens. The
      // redirect address is therefore built in here, and it is returned with the code because the
      // exchange must name the same one.
      server.on('error', giveUp).listen(0, LOOPBACK, () => {
        const address = server.address();
        if (typeof address !== 'object' || !address) return giveUp();
        const redirect_uri = `http://${LOOPBACK}:${address.port}${CALLBACK_PATH}`;
        server.on('request', (req, res) =>
          answerBrowser(req, res, state, (code) =>
            code ? resolve({ code, redirect_uri, codeVerifier: verifier }) : refuse(),
          ),
        );
        const url = consentUrl(oauth, { redirect_uri, state, code_challenge: challenge });
        if (isSafeGoogleAuthorizationUrl(url)) host().openExternal(url).catch(giveUp);
        else refuse();
      });
    });
  } finally {
    // Runs on success and failure alike, so neither the timer, the listener on the caller's signal
    // nor the port outlives the flow.
    clearTimeout(timer);
    signal.removeEventListener('abort', onAbort);
    server.close();
  }
}

/**
 * Only the challenge, a SHA-256 hash, travels in the consent address. The verifier stays here
 * until the exchange, so the code alone does not yield tokens.
 */
function createPkcePair(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url');
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

function consentUrl(oauth: OAuthClient, options: ConsentOptions): string {
  const scope = [DRIVE_FILE_SCOPE, 'openid', 'email'];
  // Offline access asks for a refresh token, and the forced consent makes Google issue one again
  // to an account that agreed before. The connection fails without it.
  const url = new URL(oauth.generateAuthUrl({ ...options, access_type: 'offline', prompt: 'consent', scope }));
  // The library wants a member of an enum here that it does not export.
  url.searchParams.set('code_challenge_method', 'S256');
  return url.href;
}

function isSafeGoogleAuthorizationUrl(text: string): boolean {
  if (!isSafeExternalUrl(text)) return false;
  const { protocol, hostname, pathname, username, password, port } = new URL(text);
  const isGoogle = hostname === new URL(googleEndpoints.get().authorization).hostname;
  // URL leaves the port empty for the protocol's default, so an address with :443 passes and one
  // with :8443 does not.
  return protocol === 'https:' && isGoogle && pathname === AUTHORIZATION_PATH && !username && !password && !port;
}

/** Only the callback itself ends the flow: with the code, or with none when it was refused or is not ours. */
function answerBrowser(req: IncomingMessage, res: ServerResponse, state: string, end: (code?: string) => void): void {
  // A connection kept alive could delay the closing of the server.
  res.setHeader('Connection', 'close');
  const url = URL.parse(req.url ?? '', `http://${LOOPBACK}`);
  // Browsers also ask for things like /favicon.ico. These get a 404, an address that cannot be
  // parsed gets a 400, and the flow goes on waiting.
  if (!url || req.method !== 'GET' || url.pathname !== CALLBACK_PATH) {
    res.writeHead(url ? 404 : 400).end();
    return;
  }
  const query = url.searchParams;
  const isGranted = !query.get('error') && secretsMatch(query.get('state') ?? '', state);
  // An empty code counts as none, so the page shown and the outcome of the flow agree.
  const code = (isGranted && query.get('code')) || undefined;
  res.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
  res.end(`<!doctype html><html><body>${code ? CONNECTED : NOT_CONNECTED}</body></html>`);
  end(code);
}
