import { createHash, randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { sumOf } from '../../src/rules/lists.ts';
import { type PeerRequest, startHttpPeer } from '../support/loopback.ts';

export const CLIENT = { id: 'till.apps.example', secret: 'client-secret' };
export const FOLDER = 'application/vnd.google-apps.folder';

export interface Item {
  id: string;
  owner: string;
  name: string;
  mimeType: string;
  parents: string[];
  trashed: boolean;
  createdTime: string;
  size?: string;
  appProperties: Record<string, string>;
  content?: Buffer;
  permissions: { id: string; type: string; role: string }[];
}

/** Takes over a request. `proceed` lets Google carry it out, and gives the answer that it would send. */
type Interference = (res: ServerResponse, proceed: () => unknown) => unknown;

const ITEMS_A_PAGE = 2;

/** A resumable upload. Drive still knows it when the file is complete. */
interface Session {
  readonly metadata: Partial<Item>;
  readonly fileId: string | undefined;
  readonly size: number;
  received: Buffer;
  file?: Item;
}

/** Google's sign-in and Drive on loopback. It checks what Google checks: PKCE, the client, tokens, queries, ranges. */
export class Google {
  origin = '';
  requests: PeerRequest[] = [];
  items: Item[] = [];
  /** Who is signed in in the browser. */
  account = 'olive';
  /** Every token ever handed out. */
  readonly secrets: string[] = [];
  /** How many bytes the account may hold. Files in the trash count. */
  capacity = Number.POSITIVE_INFINITY;
  /** Google may count deleted files for a while longer. */
  stillCounts = false;
  /** The line breaks in each of the next chunks, after so many bytes. */
  cuts: number[] = [];
  /** Changes what the browser brings back from the consent page. */
  callback: Record<string, string> = {};
  lastPage: Promise<string> | undefined;

  readonly #consents = new Map<string, URLSearchParams>();
  readonly #tokens = new Map<string, string>();
  readonly #sessions = new Map<string, Session>();
  #deletedBytes = 0;
  #interferences: { route: RegExp; act: Interference; times: number }[] = [];

  async start(): Promise<this> {
    const peer = await startHttpPeer((request, res) => {
      const route = `${request.method} ${request.url.pathname}${decodeURIComponent(request.url.search)}`;
      const interference = this.#interferences.find((each) => each.times > 0 && each.route.test(route));
      if (!interference) return this.#answer(request, res);
      interference.times -= 1;
      return interference.act(res, () => this.#answer(request, res));
    });
    return Object.assign(this, peer);
  }

  on(route: RegExp, act: Interference, times = Number.POSITIVE_INFINITY): void {
    this.#interferences.push({ route, act, times });
  }

  refuse(route: RegExp, status: number, reason = 'backendError', times?: number): void {
    this.on(route, (res) => refusal(res, status, reason), times);
  }

  /** Leaves the next such request unanswered. Resolves when it has come, with what lets it through. */
  hold(route: RegExp): Promise<() => void> {
    return new Promise((arrived) => {
      this.on(route, (_res, proceed) => new Promise((release) => arrived(() => release(proceed()))), 1);
    });
  }

  behave(): void {
    this.#interferences = [];
  }

  /** The owner withdraws the grant in their Google account. */
  revokeEverything(): void {
    this.#tokens.clear();
  }

  /** Google refuses the access tokens that are out, whatever their age. They can be refreshed. */
  expireAccess(): void {
    for (const token of this.#tokens.keys()) if (token.startsWith('access')) this.#tokens.delete(token);
  }

  async consent(address: string): Promise<void> {
    const query = new URL(address).searchParams;
    const code = randomUUID();
    this.#consents.set(code, query);
    const answer = new URLSearchParams({ code, state: query.get('state') ?? '', ...this.callback });
    const back = new URL(`${query.get('redirect_uri')}?${answer}`);
    if ((await fetch(`${back.origin}/favicon.ico`)).status !== 404) throw new Error('Only the callback is served');
    this.lastPage = fetch(back).then((page) => page.text());
  }

  add(fields: Partial<Item>): Item {
    const blank = { name: '', mimeType: '', parents: [], trashed: false, appProperties: {}, permissions: [] };
    const item = { ...blank, id: randomUUID(), owner: this.account, createdTime: new Date().toISOString(), ...fields };
    this.items.push(item);
    return item;
  }

  item(id: string): Item {
    const item = this.items.find((each) => each.id === id);
    if (!item) throw new Error(`Drive has no item ${id}`);
    return item;
  }

  get backups(): Item[] {
    return this.items.filter((item) => item.mimeType === 'application/x-sqlite3' && !item.trashed);
  }

  #answer(request: PeerRequest, res: ServerResponse): unknown {
    const { method, url, headers, body } = request;
    if (url.pathname === '/token') return this.#grant(new URLSearchParams(body.toString()), res);
    if (url.pathname === '/revoke') {
      const wasKnown = this.#tokens.delete(new URLSearchParams(body.toString()).get('token') ?? '');
      return wasKnown ? {} : oauthRefusal(res, 'invalid_token');
    }
    const owner = this.#tokens.get(/^Bearer (access-.*)/.exec(headers.authorization ?? '')?.[1] ?? '');
    if (!owner) return refusal(res, 401, 'authError');
    if (url.pathname === '/v1/userinfo') return { sub: owner, email: `${owner}@example.invalid` };
    if (url.pathname.startsWith('/session/')) return this.#takeChunk(request, res, owner);

    const [, upload, fileId, permissions, permissionId] =
      /^(\/upload)?\/drive\/v3\/files(?:\/([^/]+))?(\/permissions)?(?:\/(.+))?$/.exec(url.pathname) ?? [];
    const sent = body.length > 0 ? JSON.parse(body.toString()) : {};
    if (upload && url.searchParams.get('uploadType') === 'resumable') {
      const session = `/session/${randomUUID()}`;
      const size = Number(headers['x-upload-content-length']);
      const held = this.items.filter((item) => item.owner === owner && item.id !== fileId);
      const counted = sumOf(held, (item) => Number(item.size ?? 0)) + (this.stillCounts ? this.#deletedBytes : 0);
      if (counted + size > this.capacity) {
        return refusal(res, 403, 'storageQuotaExceeded');
      }
      this.#sessions.set(session, { metadata: sent, fileId, size, received: Buffer.alloc(0) });
      return void res.writeHead(200, { location: this.origin + session }).end();
    }
    if (!fileId) return method === 'GET' ? this.#list(url.searchParams, owner) : shown(this.add({ ...sent, owner }));

    const item = this.items.find((each) => each.id === fileId && each.owner === owner);
    if (!item) return refusal(res, 404, 'notFound');
    if (url.searchParams.get('alt') === 'media') return void res.end(item.content);
    if (!permissions && method === 'DELETE') {
      this.items.splice(this.items.indexOf(item), 1);
      this.#deletedBytes += Number(item.size ?? 0);
      return void res.writeHead(204).end();
    }
    if (!permissions) return shown(changed(item, sent));
    if (method === 'POST') item.permissions.push({ id: randomUUID(), ...sent });
    if (method !== 'DELETE') return { permissions: item.permissions };
    item.permissions = item.permissions.filter(({ id }) => id !== permissionId);
    return void res.writeHead(204).end();
  }

  #grant(form: URLSearchParams, res: ServerResponse): unknown {
    if (form.get('client_id') !== CLIENT.id || form.get('client_secret') !== CLIENT.secret) {
      return oauthRefusal(res, 'invalid_client');
    }
    const access = (owner: string) => ({ access_token: this.#issue('access', owner), expires_in: 3600 });
    const refreshedFor = this.#tokens.get(form.get('refresh_token') ?? '');
    if (refreshedFor) return access(refreshedFor);

    const consent = this.#consents.get(form.get('code') ?? '');
    const challenge = createHash('sha256').update(`${form.get('code_verifier')}`);
    const isProven =
      consent?.get('code_challenge_method') === 'S256' &&
      consent.get('code_challenge') === challenge.digest('base64url') &&
      consent.get('redirect_uri') === form.get('redirect_uri') &&
      consent.get('scope') === 'https://www.googleapis.com/auth/drive.file openid email';
    if (!isProven) return oauthRefusal(res, 'invalid_grant');
    const isOffline = consent.get('access_type') === 'offline' && consent.get('prompt') === 'consent';
    return { ...access(this.account), refresh_token: isOffline ? this.#issue('refresh', this.account) : undefined };
  }

  #issue(kind: string, owner: string): string {
    const token = `${kind}-${randomUUID()}`;
    this.#tokens.set(token, owner);
    this.secrets.push(token);
    return token;
  }

  #takeChunk({ url, headers, body }: PeerRequest, res: ServerResponse, owner: string): unknown {
    const session = this.#sessions.get(url.pathname);
    if (!session) return refusal(res, 404, 'notFound');
    const { received, size, fileId, metadata } = session;
    if (headers['content-range'] !== `bytes */${size}`) {
      const end = received.length + body.length;
      const isAligned = end === size || body.length % (256 * 1024) === 0;
      if (!isAligned || headers['content-range'] !== `bytes ${received.length}-${end - 1}/${size}`) {
        return refusal(res, 400, 'badContent');
      }
      const cut = this.cuts.shift();
      session.received = Buffer.concat([received, body.subarray(0, cut)]);
      if (session.received.length === size) {
        const fields = { ...metadata, owner, content: session.received, size: String(size) };
        session.file = fileId ? changed(this.item(fileId), fields) : this.add(fields);
      }
      if (cut !== undefined) return void res.destroy();
    }
    if (session.file) return shown(session.file);
    const held = session.received.length;
    return void res.writeHead(308, held > 0 ? { range: `bytes=0-${held - 1}` } : {}).end();
  }

  /** The page token names the last item given, so that trashing between two pages skips nothing. */
  #list(query: URLSearchParams, owner: string): unknown {
    const terms = (query.get('q') ?? '').split(/ and (?!value=)/);
    const ordered = this.items.toSorted((one, other) => other.createdTime.localeCompare(one.createdTime));
    const found = ordered
      .slice(ordered.findIndex(({ id }) => id === query.get('pageToken')) + 1)
      .filter((item) => item.owner === owner && terms.every((term) => meets(item, term)));
    const page = found.slice(0, Math.min(ITEMS_A_PAGE, Number(query.get('pageSize'))));
    return { files: page.map(shown), nextPageToken: found.length > page.length ? page.at(-1)?.id : undefined };
  }
}

/** Properties that a change does not name stay. */
function changed(item: Item, fields: Partial<Item>): Item {
  return Object.assign(item, fields, { appProperties: { ...item.appProperties, ...fields.appProperties } });
}

function meets(item: Item, term: string): boolean {
  const [first = '', second] = [...term.matchAll(/'([^']*)'/g)].map((match) => match[1]);
  const shape = term.replace(/'[^']*'/g, '?');
  if (/^trashed ?= ?(true|false)$/.test(shape)) return shape.endsWith(String(item.trashed));
  if (shape === '? in parents') return item.parents.includes(first);
  if (shape === 'name = ?') return item.name === first;
  if (shape === 'mimeType = ?') return item.mimeType === first;
  if (shape === 'appProperties has { key=? and value=? }') return item.appProperties[first] === second;
  throw new Error(`Drive does not understand ${term}`);
}

function shown({ content, permissions, owner, ...fields }: Item) {
  return fields;
}

function refusal(res: ServerResponse, code: number, reason: string) {
  res.statusCode = code;
  const message = 'Refused';
  return { error: { code, message, errors: [{ domain: 'global', reason, message }] } };
}

function oauthRefusal(res: ServerResponse, error: string) {
  res.statusCode = error === 'invalid_client' ? 401 : 400;
  return { error, error_description: 'Bad Request' };
}
