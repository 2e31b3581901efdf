import { fetchOutside } from '../../platform/outbound-http.ts';

interface PostOptions {
  readonly headers?: Readonly<Record<string, string>>;
  readonly timeoutMs: number;
  readonly signal?: AbortSignal;
}

/** One POST to the support side. */
export function postJson(url: string, body: object, { headers, ...bounds }: PostOptions): Promise<Response> {
  return fetchOutside(url, {
    ...bounds,
    feature: 'Support',
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });
}
