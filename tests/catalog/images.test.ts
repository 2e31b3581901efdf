/*
 * Covers product images in both directions: serving a stored data URL as bytes, and fetching a
 * remote picture into such a data URL. Refusals that depend on the URL alone go through the shop's
 * route. The others call `fetchImage` with a network that resolves invented names to a local TLS
 * server, whose answer is chosen by the request path. Each of these tests starts its own host, so
 * request counts begin at zero.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { get, type RequestListener } from 'node:http';
import { createServer } from 'node:https';
import { describe, expect, it, vi } from 'vitest';
import { updateRow } from '../../src/db/sql.ts';
import { isBlockedSsrfTarget } from '../../src/platform/ip-addresses.ts';
import type { Network } from '../../src/platform/pinned-https.ts';
import { CodedError } from '../../src/rules/errors.ts';
import { fetchImage } from '../../src/shop/catalog/products/image-fetch.ts';
import { selfSignedCertificate } from '../support/certificate.ts';
import { listenForTest } from '../support/loopback.ts';
import { addProduct } from '../support/menu.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop({ env: { MIREL_MATRIX_OFFLINE: '0' } });
const goOffline = () => shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();

it('serves a stored picture without a token, and revalidates it by its exact tag', async () => {
  const { id } = await addProduct(shop.owner, { image_url: 'data:image/webp;base64,AQID' });
  const path = `/api/products/${id}/image`;
  // The tag hashes the base64 text, not the three bytes it decodes to.
  const tag = `"${createHash('sha256').update('AQID').digest('hex')}"`;
  const { bytes, headers } = await shop.anonymous.get(path);
  expect([...bytes]).toEqual([1, 2, 3]);
  expect(Object.fromEntries(headers)).toMatchObject({
    'content-type': 'image/webp',
    etag: tag,
    'cache-control': 'no-cache',
  });

  // `fetch` adds a no-cache header to a conditional request, which would hide a match that is too lenient.
  const statusFor = async (match: string) => {
    const [response] = await once(
      get(shop.anonymous.origin + path, { agent: false, headers: { 'if-none-match': match } }),
      'response',
    );
    return response.resume().statusCode;
  };
  expect([await statusFor(tag), await statusFor(`W/${tag}`)]).toEqual([304, 200]);

  // Written straight to the row, none of these counts as a picture: no value, a remote URL, an
  // empty payload, a line break inside the base64, and an SVG.
  for (const image_url of [
    null,
    'https://example.invalid/a.png',
    'data:image/png;base64,',
    'data:image/png;base64,AQ\nID',
    'data:image/svg+xml;base64,AQID',
  ]) {
    updateRow('products', id, { image_url });
    expect(await shop.anonymous.get(path)).toMatchObject({ status: 404, body: { error: 'No image' } });
  }
});

// The scheme is compared as written, so capitals fail. Port 443 passes the port rule and the URL
// then fails on its address; 0x7f000001 and the mapped IPv6 form are other spellings of 127.0.0.1.
it.each([
  [undefined, 'URL is required'],
  ['HTTPS://images.test/', 'Only HTTPS URLs are supported'],
  ['https://', 'Invalid URL'],
  ['https://me@images.test/', 'URLs with user credentials are not allowed'],
  ['https://images.test:8443/', 'Non-standard ports are not allowed'],
  ['https://127.0.0.1:443/', 'URL is not allowed'],
  ['https://0x7f000001/', 'URL is not allowed'],
  ['https://[::ffff:127.0.0.1]/', 'URL is not allowed'],
])('refuses to fetch %s', async (url, error) => {
  expect(await shop.owner.post('/api/products/fetch-url', { url })).toMatchObject({ status: 400, body: { error } });
});

describe('fetching from a server', () => {
  const MAX_BYTES = 10_485_760;
  // Made out to images.test, so impostor.test fails at the certificate although it leads to the
  // same server.
  const certificate = selfSignedCertificate('images.test');
  // One blocked address among several is enough to refuse mixed.test.
  const ADDRESSES: Record<string, string[]> = {
    'images.test': ['127.0.0.1'],
    'impostor.test': ['127.0.0.1'],
    'mixed.test': ['127.0.0.1', '10.0.0.1'],
  };

  const answer: RequestListener = (req, res) => {
    // The first path segment picks the behaviour and the rest is its argument. `hops/5` redirects
    // to the relative `4`, which resolves to `/hops/4`, and so on until `hops/0` yields the image.
    const [, action = '', argument = ''] = decodeURIComponent(req.url ?? '').match(/^\/(\w+)\/?(.*)/) ?? [];
    const location = action === 'to' ? argument : action === 'hops' && argument !== '0' && String(Number(argument) - 1);
    if (location) return res.writeHead(302, { location }).end();
    res.writeHead(action === 'status' ? Number(argument) : 200, {
      'content-type': action === 'page' ? 'text/html' : 'image/PNG; q=1',
    });
    // Neither response is ended: `held` stalls after one byte, and `unending` exceeds the limit by
    // one, so its refusal has to come while the body is still open.
    if (action === 'held') return res.write('x');
    if (action === 'unending') return res.write(Buffer.alloc(MAX_BYTES + 1));
    return res.end(action === 'largest' ? Buffer.alloc(MAX_BYTES) : 'abc');
  };

  /** These names exist in the handed-in resolver alone, so a connection that looked one up again would fail. */
  async function startImageHost() {
    const requests = vi.fn(answer);
    const port = await listenForTest(createServer(certificate, requests));
    // Missing IPv6 records must not hinder images.test, which has an IPv4 one. A server failure,
    // as for broken.test, is refused as not allowed, while unknown.test counts as unresolvable.
    const noRecords = (host: string) =>
      Promise.reject(new CodedError(host === 'broken.test' ? 'ESERVFAIL' : 'ENODATA', host));
    const network: Network = {
      createResolver: () => ({
        resolve4: async (host) => ADDRESSES[host] ?? noRecords(host),
        resolve6: noRecords,
        cancel() {},
      }),
      isBlocked: (address) => address !== '127.0.0.1' && isBlockedSsrfTarget(address),
      connection: { port, ca: certificate.cert },
    };
    const fetch = (path: string, signal?: AbortSignal) =>
      fetchImage(`https://images.test/${path}`, signal, network).catch(({ status, message }) => [status, message]);
    return { fetch, requests };
  }

  it('follows five redirects to the checked address, and takes exactly 10 MiB', async () => {
    const { fetch, requests } = await startImageHost();
    expect(await fetch('hops/5')).toBe('data:image/PNG;base64,YWJj');
    expect(requests).toHaveBeenCalledTimes(6);
    expect(requests.mock.lastCall?.[0].headers['user-agent']).toBe('Harbrin-ImageProxy/1.0');
    // 10,485,760 bytes fill 3,495,254 groups of three, the last one padded, at four characters
    // each: 13,981,016.
    expect((await fetch('largest')).length).toBe('data:image/PNG;base64,'.length + 13_981_016);
  });

  it.each([
    ['hops/6', 502, 'Too many redirects'],
    ['to/http://images.test/', 400, 'Only HTTPS URLs are supported'],
    ['to/https://127.0.0.2/', 400, 'URL is not allowed'],
    ['to/https://mixed.test/', 400, 'URL is not allowed'],
    ['to/https://broken.test/', 400, 'URL is not allowed'],
    ['to/https://unknown.test/', 502, 'Could not resolve hostname'],
    ['to/https://impostor.test/', 502, 'Could not fetch the image'],
    ['status/302', 502, 'Could not fetch the image'],
    ['status/404', 502, 'Could not fetch the image'],
    ['page', 400, 'URL does not point to an image'],
    ['unending', 413, 'Image too large (max 10 MB)'],
  ])('answers /%s with %i', async (path, ...refusal) => {
    expect(await (await startImageHost()).fetch(path)).toEqual(refusal);
  });

  it('is cut off by a shutdown and by offline mode', async () => {
    const { fetch, requests } = await startImageHost();
    const shutdown = new AbortController();
    const [first, second] = [fetch('held', shutdown.signal), fetch('held')];
    // Both requests must have reached the server before the abort, or it would not cut off a
    // running download.
    await vi.waitUntil(() => requests.mock.calls.length === 2, { timeout: 10_000 });
    shutdown.abort();
    expect(await first).toEqual([504, 'Request timed out']);
    // The second fetch was given no signal, so it is still waiting after the shutdown.
    await goOffline();
    expect(await second).toEqual([503, 'offline_mode']);
    // This URL would otherwise be refused with 400, so the 503 shows that offline mode is checked
    // first.
    expect(await shop.owner.post('/api/products/fetch-url', { url: 'ftp://x' })).toMatchObject({
      status: 503,
      body: { error: 'offline_mode' },
    });
  });
});
