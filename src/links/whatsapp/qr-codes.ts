import { randomBytes } from 'node:crypto';
import type { BinaryNode, WASocket } from 'baileys';

const SECRET_RETIRED = 'companion_reg_refresh';

/**
 * The QR codes of one socket. Once a phone has scanned a code, WhatsApp retires the secret in it and links only by a code
 * with a new one. The library ignores that, and goes on making codes with the secret that it began with.
 *
 * A release that renews the secret by itself does no harm, nor does this to it: whichever of the two comes last, the code
 * on show has the secret that is stored.
 */
export class QrCodes {
  #shown?: string;
  #newest = '';
  readonly #retired = new Set<string>();

  constructor(
    private readonly socket: WASocket,
    private readonly onShow: (code: string) => void,
  ) {
    socket.ws.on(`CB:notification,type:${SECRET_RETIRED}`, (notification: BinaryNode) => {
      this.#acknowledge(notification);
      this.#renewSecret();
    });
  }

  show(code: string): void {
    this.#shown = code
      .split(',')
      .map((part) => (this.#retired.has(part) ? this.#newest : part))
      .join(',');
    this.onShow(this.#shown);
  }

  /** For when a pairing code takes their place. It brings a secret of its own, which must stay. */
  withdraw(): void {
    this.#shown = undefined;
  }

  /** The library does this itself once it has an account, or at least the number for a pairing code. */
  #acknowledge({ attrs: { id = '', from = '' } }: BinaryNode): void {
    if (this.socket.authState.creds.me) return;
    const attrs = { id, to: from, class: 'notification', type: SECRET_RETIRED };
    this.socket.sendNode({ tag: 'ack', attrs }).catch(() => {});
  }

  #renewSecret(): void {
    const { advSecretKey } = this.socket.authState.creds;
    if (!this.#shown?.split(',').includes(advSecretKey)) return;
    this.#retired.add(advSecretKey);
    this.#newest = randomBytes(32).toString('base64');
    // This changes the credentials in use and has them stored.
    this.socket.ev.emit('creds.update', { advSecretKey: this.#newest });
    this.show(this.#shown);
  }
}
