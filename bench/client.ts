import { Agent, request } from 'node:http';

type HeaderFields = Record<string, string>;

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

  /** Fails unless the status is 2xx, so that a refusal is never timed as work done. */
  send(method: string, path: string, body?: object, extraHeaders?: HeaderFields): Promise<Buffer> {
    const headers = {
      ...(body && { 'content-type': 'application/json' }),
      ...(this.token && { authorization: `Bearer ${this.token}` }),
      ...extraHeaders,
    };
    return new Promise((resolve, reject) => {
      const call = request({ host: '127.0.0.1', port: this.port, agent: this.agent, method, path, headers }, (res) => {
        const chunks: Buffer[] = [];
        res.on('data', (chunk) => chunks.push(chunk));
        res.on('error', reject);
        res.on('end', () => {
          const bytes = Buffer.concat(chunks);
          if (Number(res.statusCode) < 300) resolve(bytes);
          else reject(new Error(`${method} ${path} answered ${res.statusCode}: ${bytes}`));
        });
      });
      call.on('error', reject);
      call.end(body && JSON.stringify(body));
    });
  }
}
