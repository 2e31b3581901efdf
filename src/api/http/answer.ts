import type { Response } from 'express';

/** An answer that is more than JSON with status 200. */
export class Answer {
  constructor(
    readonly status: number,
    /** Text and buffers are sent as they are, undefined as no body, and anything else as JSON. */
    readonly body?: unknown,
    readonly headers: Readonly<Record<string, string>> = {},
  ) {}

  send(res: Response): void {
    res.status(this.status).set(this.headers);
    if (this.body === undefined) res.end();
    else if (typeof this.body === 'string' || Buffer.isBuffer(this.body)) res.send(this.body);
    else res.json(this.body);
  }
}

export function created(body: object): Answer {
  return new Answer(201, body);
}

export interface Download {
  readonly fileName: string;
  readonly contentType: string;
  readonly content: string | Buffer;
}

export function attachment(download: Download): Answer {
  return new Answer(200, download.content, attachmentHeaders(download));
}

export function attachmentHeaders({ fileName, contentType }: Omit<Download, 'content'>): Record<string, string> {
  const safeName = fileName.replace(/[^\x20-\x7e]|["\\]/g, '_');
  return { 'Content-Type': contentType, 'Content-Disposition': `attachment; filename="${safeName}"` };
}
