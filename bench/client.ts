import { Agent, request } from 'node:http';
import { text } from 'node:stream/consumers';

type HeaderFields = Record<string, string>;

export class RefusedRequest extends Error {
  constructor(
    request: string,
    readonly status: number,
    answer: string,
  ) {
    super(`${request} answered ${status}: ${answer}`);
  }
}

/** A keep-alive client, kept as thin as Node allows because its own time is part of every figure. */
export class Client {
  private readonly agent = new Agent({ keepAlive: true });

  constructor(
    readonly port: number,
    readonly token?: string,
  ) {}

  async get<Answer>(path: string): Promise<Answer> {
    return JSON.parse(String(await this.send('GET', path)));
  }

  async post<Answer>(path: string, body: object, headers?: HeaderFields): Promise<Answer> {
    return JSON.parse(String(await this.send('POST', path, body, headers)));
  }

  async send(method: string, path: string, body?: object, headers?: HeaderFields): Promise<Buffer> {
    const chunks: Buffer[] = [];
    await this.exchange(method, path, body, headers, (chunk) => chunks.push(chunk));
    return Buffer.concat(chunks);
  }

  /** Reads an answer of any size to its end, and keeps none of it. */
  download(path: string): Promise<void> {
    return this.exchange('GET', path, undefined, undefined, () => {});
  }

  /** Fails unless the status is 2xx, so that a refusal is never timed as work done. */
  private exchange(
    method: string,
    path: string,
    body: object | undefined,
    extraHeaders: HeaderFields | undefined,
    onChunk: (chunk: Buffer) => void,
  ): Promise<void> {
    const headers = {
      ...(body && { 'content-type': 'application/json' }),
      ...(this.token && { authorization: `Bearer ${this.token}` }),
      ...extraHeaders,
    };
    return new Promise((resolve, reject) => {
      const call = request({ host: '127.0.0.1', port: this.port, agent: this.agent, method, path, headers }, (res) => {
        const status = Number(res.statusCode);
        if (status < 300) res.on('data', onChunk).on('error', reject).on('end', resolve);
        else text(res).then((answer) => reject(new RefusedRequest(`${method} ${path}`, status, answer)), reject);
      });
      call.on('error', reject);
      call.end(body && JSON.stringify(body));
    });
  }
}
