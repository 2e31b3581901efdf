/*
 * Tests how the shop links, renews, switches and ends its Google Drive account, with requests to
 * the shop's own routes and a fake Google behind them. The fake keeps the requests, issued secrets
 * and stored items, and can be told to refuse, hold or forget, so a test can check both the shop's
 * answer and what was really sent. A sign-in comes first in most cases, because backups and
 * destinations depend on it. Further cases cover the error codes shown to the client, offline
 * behaviour, the choice of folder and the stored preferences.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { googleEndpoints } from '../../src/links/drive/google/endpoints.ts';
import { clock } from '../support/clock.ts';
import { FOLDER } from './google.ts';
import { DRIVE, google, limitRequestsTo, refused, useDriveShop } from './linked-shop.ts';

const { shop, status, connect, backUp, restore, hourlyCheck, hasTokenFile } = useDriveShop();
const disconnect = () => shop.owner.post(`${DRIVE}/disconnect`).ok();
const destinations = () => shop.owner.get(`${DRIVE}/destinations`);

it('links the account, makes the folder, refreshes its token once, and keeps every token out of sight', async () => {
  // The acknowledgement must be the boolean true; the string is refused, although it would count
  // as truthy.
  expect(await connect({ warning_acknowledged: 'true' })).toMatchObject(
    refused(400, 'warning_acknowledgement_required'),
  );
  const linked = await connect().ok();
  expect(linked).toMatchObject({
    connected: true,
    auth_state: 'connected',
    account_email: 'olive@example.invalid',
    destination_folder_name: 'corner_caf_harbrin_backups',
    warning_required: false,
  });
  expect(await google.lastPage).toContain('Google Drive connected.');
  expect(await connect()).toMatchObject(refused(409, 'conflict'));

  // After two hours the access has to be renewed. Two operations follow, yet the count of secrets
  // stays at three, because the second uses the token that the first obtained.
  clock.advance({ hours: 2 });
  const answers = JSON.stringify([linked, await destinations().ok(), await backUp()]);
  expect(google.secrets).toHaveLength(3);
  // The search takes in the database and its write-ahead log. The -shm file is left out: SQLite
  // keeps an index of that log there, not the content of rows. The isFile test is needed because a
  // recursive listing also returns folders.
  const files = readdirSync(shop.dataDir, { recursive: true, encoding: 'utf8' })
    .map((name) => join(shop.dataDir, name))
    .filter((path) => statSync(path).isFile() && !path.endsWith('-shm'));
  // Reading as latin1 turns each byte into one character, so a token in plain ASCII would be found
  // inside binary files too.
  const everything = answers + files.map((path) => readFileSync(path, 'latin1')).join();
  expect(google.secrets.filter((secret) => everything.includes(secret))).toEqual([]);
});

it('sends nothing while the OAuth client is incomplete, and asks for a new sign-in when it has changed', async () => {
  await connect().ok();
  // Emptying the record after the sign-in makes the last expectation cover just the steps that
  // follow.
  google.requests.length = 0;
  // A secret of blanks counts as missing. The hourly check then does not begin a backup at all,
  // which is why no attempt is dated.
  process.env.GOOGLE_DRIVE_CLIENT_SECRET = ' ';
  expect(await hourlyCheck()).toMatchObject({ auth_state: 'configuration_unavailable', last_attempt_at: null });
  expect(await connect()).toMatchObject(refused(409, 'configuration_unavailable'));
  // The client is complete again but differs from the one that obtained the grant, so the old link
  // is not used, and this is noticed without asking Google.
  Object.assign(process.env, { GOOGLE_DRIVE_CLIENT_ID: 'another', GOOGLE_DRIVE_CLIENT_SECRET: 'secret' });
  expect(await status()).toMatchObject({ connected: false, auth_state: 'reauth_required' });
  expect(await destinations()).toMatchObject(refused(409, 'reauth_required'));
  expect(google.requests).toEqual([]);
});

// A wrong state, a refusal by the user and an empty code all end before the code is exchanged:
// Google receives no request and no token file appears.
it.each<Record<string, string>>([{ state: 'é' }, { error: 'access_denied' }, { code: '' }])(
  'stores nothing after the callback %o',
  async (callback) => {
    google.callback = callback;
    expect(await connect()).toMatchObject(refused(409, 'reauth_required'));
    expect(await google.lastPage).toContain('Google Drive connection failed.');
    expect([hasTokenFile(), google.requests]).toEqual([false, []]);
  },
);

it('renews a withdrawn grant for the same account, and binds another only when told to switch', async () => {
  const first = await connect().ok();
  google.revokeEverything();
  expect(await backUp()).toMatchObject({ auth_state: 'reauth_required', job: { error_code: 'reauth_required' } });
  google.account = 'pat';
  // Renewal is tied to the account that was linked before. Without allow_switch another account is
  // turned away, and the first one can still sign in and get its old folder back.
  expect(await connect()).toMatchObject(refused(409, 'reauth_required'));
  google.account = 'olive';
  expect(await connect().ok()).toMatchObject({ connected: true, destination_folder_id: first.destination_folder_id });
  google.account = 'pat';
  const switched = await connect({ allow_switch: true }).ok();
  // The destination belongs to the new account, so the switch does not go on using the folder of
  // the old one.
  expect(google.item(switched.destination_folder_id).owner).toBe('pat');
});

it('asks for a new sign-in only when Google refuses to renew the access', async () => {
  await connect().ok();
  // The token dies before its time, so the shop learns of it from a refusal, renews it and repeats
  // the request within the same backup.
  google.expireAccess();
  const { job } = await backUp();
  expect(job).toMatchObject({ state: 'succeeded' });
  google.refuse(/alt=media/, 401, 'authError', 1);
  expect(await restore(job.remote_id)).toMatchObject({ job: { state: 'succeeded' } });

  // This sign-in is accepted, whereas a working link answers a second one with a conflict: the
  // restore has left the shop ready for a new sign-in.
  await connect().ok();
  // Drive refuses even a renewed token here. As the renewal itself works, the link stays and the
  // backup waits for the schedule instead of asking the owner to sign in.
  google.refuse(/drive/, 401, 'authError');
  expect(await backUp()).toMatchObject({ connected: true, job: { state: 'offline_pending' } });
  google.behave();
  clock.advance({ hours: 1 });
  expect(await hourlyCheck()).toMatchObject({ last_error: null, job: { state: 'succeeded' } });

  google.revokeEverything();
  expect(await backUp()).toMatchObject({ auth_state: 'reauth_required', job: { error_code: 'reauth_required' } });
  await connect().ok();
  google.expireAccess();
  // Just the secret changes and the client ID stays, and the expired access forces a renewal,
  // which now fails. This does call for a new sign-in.
  process.env.GOOGLE_DRIVE_CLIENT_SECRET = 'replaced at Google';
  expect(await backUp()).toMatchObject({ auth_state: 'reauth_required', job: { error_code: 'reauth_required' } });
});

// Damage to either file breaks the link, but must not block the sign-in that writes a sound state
// again.
it.each(['google-drive-token.enc', 'google-drive-installation.marker'])(
  'is repaired by a sign-in when %s is damaged',
  async (name) => {
    await connect().ok();
    writeFileSync(join(shop.dataDir, name), '#');
    expect(await status()).toMatchObject({ connected: false, auth_state: 'reauth_required' });
    expect(await connect().ok()).toMatchObject({ connected: true, auth_state: 'connected' });
  },
);

it('stays locked until Google has confirmed a disconnect, for which a grant that it no longer knows counts', async () => {
  await connect().ok();
  // The single refusal leaves the revocation unconfirmed. The token file stays, since a second
  // attempt needs the token, and until that succeeds a new sign-in is refused.
  google.refuse(/revoke/, 400, 'badRequest', 1);
  expect(await disconnect()).toMatchObject({ auth_state: 'disconnected', revoke_status: 'unconfirmed' });
  expect(hasTokenFile()).toBe(true);
  expect(await connect()).toMatchObject(refused(409, 'not_connected'));
  // Google now no longer knows the grant. There is nothing left to withdraw, so the disconnect
  // counts as confirmed and the file goes.
  google.revokeEverything();
  expect(await disconnect()).toMatchObject({ connected: false, account_email: null, revoke_status: 'confirmed' });
  expect(hasTokenFile()).toBe(false);

  await connect().ok();
  expect(await disconnect()).toMatchObject({ auth_state: 'disconnected', revoke_status: 'confirmed' });
  expect(google.requests.at(-1)?.body.toString()).toBe(`token=${google.secrets.at(-1)}`);
});

// Status 403 needs its reason to tell a missing permission from a used-up quota, while 429 and 507
// are decided with reasons that carry no known meaning.
it.each([
  [401, 'authError', refused(409, 'reauth_required')],
  [403, 'insufficientPermissions', refused(403, 'permission_denied')],
  [403, 'userRateLimitExceeded', refused(502, 'quota_exceeded')],
  [429, 'tooMany', refused(503, 'rate_limited')],
  [507, 'full', refused(502, 'quota_exceeded')],
  [500, 'backendError', refused(502, 'unknown')],
])("answers Google's %i %s with a code and nothing else", async (googleStatus, reason, expected) => {
  await connect().ok();
  google.refuse(/drive/, googleStatus, reason);
  const { status, body } = await shop.owner.get(`${DRIVE}/backups`);
  // The comparison is exact, so an added field with Google's own text would fail it.
  expect({ status, body }).toEqual(expected);
});

it('is offline when Google is silent, when it refuses the connection, and by the switch', async () => {
  await connect().ok();
  // A short limit makes the silent server time out quickly.
  limitRequestsTo(50);
  google.hold(/drive/);
  expect(await destinations()).toMatchObject(refused(503, 'offline'));
  // Nothing answers on this port, and the long limit makes sure that the refused connection, not
  // the timeout, causes the answer.
  googleEndpoints.provide({ ...googleEndpoints.get(), api: 'http://127.0.0.1:2', requestTimeoutMs: 30_000 });
  expect(await destinations()).toMatchObject(refused(503, 'offline'));

  limitRequestsTo(30_000);
  google.behave();
  const arrival = google.hold(/orderBy/);
  const underWay = shop.owner.get(`${DRIVE}/backups`);
  // The request must have reached Google before offline mode is switched on. Otherwise it would be
  // refused at the start as offline, and not broken off as cancelled.
  await arrival;
  await shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();
  expect(await underWay).toMatchObject(refused(502, 'cancelled'));
  expect(await destinations()).toMatchObject(refused(503, 'offline'));
  // No revocation can be sent in offline mode, so the disconnect remains unconfirmed.
  expect(await disconnect()).toMatchObject({ revoke_status: 'unconfirmed' });
});

it('takes only its own folders as a destination, and replaces one that was trashed', async () => {
  const first = google.item((await connect().ok()).destination_folder_id);
  const choose = (destination_folder_id: unknown) => shop.owner.put(DRIVE, { destination_folder_id });
  // The ids are one with quotes that could break a search expression, none at all, one that does
  // not exist, and a real folder without the marks of this shop.
  for (const id of ["x' or '1", null, 'gone', google.add({ mimeType: FOLDER }).id]) {
    expect(await choose(id)).toMatchObject(refused(409, 'destination_invalid'));
  }
  // Copying the first folder also copies the marks that make it the shop's own, which the bare
  // folder in the loop lacked.
  const second = google.add({ ...first, id: 'second', name: 'Second' });
  await choose(second.id).ok();
  expect((await destinations().ok()).destinations).toEqual([
    { id: 'second', name: 'Second', current: true },
    { id: first.id, name: first.name, current: false },
  ]);
  // These objects are the fake's live items, so setting the flag is the same as trashing the
  // folder at Google. The remaining own folder is taken first; with both trashed, the backup makes
  // a new one.
  second.trashed = true;
  expect(await shop.owner.post(`${DRIVE}/destinations`).ok()).toMatchObject({ destination_folder_id: first.id });
  first.trashed = true;
  const { destination_folder_id } = await backUp();
  expect(google.item(destination_folder_id).trashed).toBe(false);
  expect(google.backups[0]?.parents).toEqual([destination_folder_id]);
});

it('stores both preferences or neither, and only for whoever may manage Drive', async () => {
  // The frequency is valid in each request, but must not be stored when the count beside it is
  // refused. Later '100' is accepted as a numeric string and as the upper limit.
  for (const retention_count of [0, 101, 2.5, 'x']) {
    const reply = await shop.owner.put(DRIVE, { frequency: 'weekly', retention_count });
    expect(reply).toMatchObject(refused(400, 'preferences_invalid'));
  }
  expect(await status()).toMatchObject({ frequency: 'daily', retention_count: 7 });
  const chosen = await shop.owner.put(DRIVE, { frequency: 'weekly', retention_count: '100' }).ok();
  expect(chosen).toMatchObject({ frequency: 'weekly', retention_count: 100 });
  const manager = await shop.as('manager');
  expect((await manager.get(DRIVE)).status).toBe(403);
  // The lack of the right to manage Drive does not shut a manager out of the QR menu route.
  expect((await manager.get(`${DRIVE}/qr-menu`)).status).toBe(200);
});
