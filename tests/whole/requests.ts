import { request } from 'node:http';
import { text } from 'node:stream/consumers';
import type { ListedRoute } from '../../scripts/route-list.ts';
import { forgetRequestCounts } from '../../src/api/http/request-limit.ts';
import { forgetIdentityState } from '../support/identity-state.ts';
import type { Shop } from '../support/shop.ts';

/** A request as it goes over the wire: nothing in it is encoded, resolved or checked any further. */
export interface RawRequest {
  readonly target: string;
  readonly json?: string;
  readonly headers?: Readonly<Record<string, string>>;
}

export interface RawReply {
  readonly status: number;
  readonly isFile: boolean;
  readonly text: string;
}

/** A register that has not answered by then hangs. */
const PATIENCE_MS = 30_000;

export function nameOf({ listener, method, path }: ListedRoute): string {
  return `${listener === 'server' ? '' : `${listener} `}${method} ${path}`;
}

/** Sends as the owner, with every budget and lockout forgotten, so that the request reaches its handler. */
export async function sendRaw(
  shop: Shop,
  route: ListedRoute,
  { target, json, headers }: RawRequest,
): Promise<RawReply> {
  forgetRequestCounts();
  forgetIdentityState();
  const options = {
    host: '127.0.0.1',
    port: shop.ports[route.listener],
    method: route.method,
    path: target,
    timeout: PATIENCE_MS,
    headers: {
      authorization: `Bearer ${await shop.owner.token()}`,
      'content-type': 'application/json',
      'content-length': Buffer.byteLength(json ?? ''),
      'idempotency-key': 'a-key-of-the-sweep',
      ...headers,
    },
  };
  return new Promise((resolve, reject) => {
    const sent = request(options, (reply) => {
      const isFile = !/json|text/.test(reply.headers['content-type'] ?? 'text');
      text(reply).then((body) => resolve({ status: reply.statusCode ?? 0, isFile, text: body }), reject);
    });
    sent.on('timeout', () => sent.destroy(new Error(`${nameOf(route)} hangs on ${target} ${json?.slice(0, 500)}`)));
    sent.on('error', reject).end(json);
  });
}
