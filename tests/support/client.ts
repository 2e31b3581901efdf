// biome-ignore lint/suspicious/noExplicitAny: tests reach freely into the JSON that they are about to assert on
export type Json = any;

export interface Reply {
  status: number;
  headers: Headers;
  /** The parsed JSON, or the text of any other answer. */
  body: Json;
  bytes: Buffer;
}

/** A pending reply. `await call.ok()` is its body, and fails the test unless the status is 2xx. */
export type Call = Promise<Reply> & { ok(): Promise<Json> };

type HeaderFields = Record<string, string>;

/** Talks to one listener over real HTTP. */
export class Client {
  constructor(
    readonly origin: string,
    readonly token: () => Promise<string | undefined> = async () => undefined,
  ) {}

  get = (path: string, headers?: HeaderFields) => this.call('GET', path, undefined, headers);
  post = (path: string, body?: unknown, headers?: HeaderFields) => this.call('POST', path, body, headers);
  put = (path: string, body?: unknown, headers?: HeaderFields) => this.call('PUT', path, body, headers);
  patch = (path: string, body?: unknown, headers?: HeaderFields) => this.call('PATCH', path, body, headers);
  delete = (path: string, body?: unknown, headers?: HeaderFields) => this.call('DELETE', path, body, headers);

  withToken(token: string): Client {
    return new Client(this.origin, async () => token);
  }

  call(method: string, path: string, body?: unknown, headers: HeaderFields = {}): Call {
    const reply = this.send(method, path, body, headers);
    const ok = async () => {
      const { status, body, bytes } = await reply;
      if (status >= 300) throw new Error(`${method} ${path} answered ${status}: ${bytes}`);
      return body;
    };
    return Object.assign(reply, { ok });
  }

  private async send(method: string, path: string, body: unknown, headers: HeaderFields): Promise<Reply> {
    const token = await this.token();
    const response = await fetch(this.origin + path, {
      method,
      redirect: 'manual',
      body: body === undefined ? undefined : JSON.stringify(body),
      headers: {
        // On a busy machine an idle connection can be closed by the listener just as it is used again.
        connection: 'close',
        ...(body !== undefined && { 'content-type': 'application/json' }),
        ...(token && { authorization: `Bearer ${token}` }),
        ...headers,
      },
    });
    const bytes = Buffer.from(await response.arrayBuffer());
    const isJson = bytes.length > 0 && response.headers.get('content-type')?.includes('json');
    const text = bytes.toString();
    return { status: response.status, headers: response.headers, body: isJson ? JSON.parse(text) : text, bytes };
  }
}
