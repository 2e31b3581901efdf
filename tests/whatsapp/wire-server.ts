/**
 * The server's side of WhatsApp's wire protocol on loopback, for the real client library to talk to. The stanzas follow
 * the library's own handlers. The handshake and the frames are encrypted; the messages inside them are not.
 */
import { on } from 'node:events';
import { createServer } from 'node:http';
import {
  aesDecryptGCM,
  aesEncryptGCM,
  type BinaryNode,
  Curve,
  decodeBinaryNode,
  encodeBinaryNode,
  getBinaryNodeChild,
  hkdf,
  hmacSign,
  makeNoiseHandler,
  NOISE_MODE,
  NOISE_WA_HEADER,
  proto,
  WA_ADV_ACCOUNT_SIG_PREFIX,
  WA_CERT_DETAILS,
} from 'baileys';
import { onTestFinished } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { makeClientLibraryLogger } from '../../src/links/whatsapp/log.ts';
import { listenForTest } from '../support/loopback.ts';

const NOTHING = Buffer.alloc(0);
const LENGTH_BYTES = 3;

/** Signs the server's certificates, and is the only root that the client trusts while a test runs. */
const root = Curve.generateKeyPair();

function node(tag: string, attrs: BinaryNode['attrs'] = {}, content?: BinaryNode['content']): BinaryNode {
  return { tag, attrs, content };
}

function childAt(stanza: BinaryNode, ...path: string[]): BinaryNode | undefined {
  return path.reduce<BinaryNode | undefined>((parent, tag) => getBinaryNodeChild(parent, tag), stanza);
}

function certificate(key: Uint8Array) {
  const { Details } = proto.CertChain.NoiseCertificate;
  const details = Details.encode({ key, issuerSerial: WA_CERT_DETAILS.SERIAL }).finish();
  return { details, signature: Curve.sign(root.private, details) };
}

/** What a phone tells a device that it has linked, signed with the secret from the device's QR code. */
function signedIdentity(identityKey: Buffer, secret: Buffer): Uint8Array {
  const account = Curve.generateKeyPair();
  const device = proto.ADVDeviceIdentity.encode({ keyIndex: 1 }).finish();
  const details = proto.ADVSignedDeviceIdentity.encode({
    details: device,
    accountSignatureKey: account.public,
    accountSignature: Curve.sign(account.private, Buffer.concat([WA_ADV_ACCOUNT_SIG_PREFIX, device, identityKey])),
  }).finish();
  return proto.ADVSignedDeviceIdentityHMAC.encode({ details, hmac: hmacSign(details, secret) }).finish();
}

/** Each WebSocket message of the client is one frame, and the first has the protocol's header before it. */
async function shakeHands(peer: WebSocket, frames: AsyncIterator<Buffer[]>) {
  const nextStep = async (skip = 0) =>
    proto.HandshakeMessage.decode((await frames.next()).value[0].subarray(skip + LENGTH_BYTES));
  const write = (frame: Uint8Array) => {
    const length = Buffer.alloc(LENGTH_BYTES);
    length.writeUIntBE(frame.length, 0, LENGTH_BYTES);
    peer.send(Buffer.concat([length, frame]));
  };

  const theirs = (await nextStep(NOISE_WA_HEADER.length)).clientHello?.ephemeral ?? NOTHING;
  const [ephemeral, identity] = [Curve.generateKeyPair(), Curve.generateKeyPair()];
  const keyPair = { public: theirs, private: NOTHING };
  const noise = makeNoiseHandler({ keyPair, NOISE_HEADER: NOISE_WA_HEADER, logger: makeClientLibraryLogger() });
  // The handler would give the final keys the client's way round, so their derivation is followed here too.
  let keys: Uint8Array = Buffer.from(NOISE_MODE);
  const mix = (secret: Uint8Array) => {
    noise.mixIntoKey(secret);
    keys = hkdf(secret, 64, { salt: keys.subarray(0, 32), info: '' });
  };

  noise.authenticate(ephemeral.public);
  mix(Curve.sharedKey(ephemeral.private, theirs));
  const sealedIdentity = noise.encrypt(identity.public);
  mix(Curve.sharedKey(identity.private, theirs));
  const chain = { intermediate: certificate(root.public), leaf: certificate(identity.public) };
  const payload = noise.encrypt(proto.CertChain.encode(chain).finish());
  const serverHello = { ephemeral: ephemeral.public, static: sealedIdentity, payload };
  write(proto.HandshakeMessage.encode({ serverHello }).finish());

  const { clientFinish } = await nextStep();
  mix(Curve.sharedKey(ephemeral.private, noise.decrypt(clientFinish?.static ?? NOTHING)));
  const { username } = proto.ClientPayload.decode(noise.decrypt(clientFinish?.payload ?? NOTHING));
  mix(NOTHING);

  const counters = { read: 0, written: 0 };
  const nonce = (direction: keyof typeof counters) => {
    const bytes = Buffer.alloc(12);
    bytes.writeUInt32BE(counters[direction]++, 8);
    return bytes;
  };
  return {
    isLogin: Boolean(username),
    push: (stanza: BinaryNode) =>
      write(aesEncryptGCM(encodeBinaryNode(stanza), keys.subarray(32), nonce('written'), NOTHING)),
    decode: (frame: Buffer) =>
      decodeBinaryNode(aesDecryptGCM(frame.subarray(LENGTH_BYTES), keys.subarray(0, 32), nonce('read'), NOTHING)),
  };
}

export class WireServer {
  url = '';
  /** All that the client has sent. */
  readonly received: BinaryNode[] = [];
  /** The account's address for a dialled number, or null for a number without one. By default its own digits. */
  readonly accounts = new Map<string, string | null>();
  /** Queries that are refused with this code, or never answered. */
  readonly trouble: Partial<Record<'contact' | 'devices', number | 'silence'>> = {};
  /** Until this resolves, a new device is offered no QR code, as over a slow line. */
  offering: Promise<unknown> = Promise.resolve();
  private retiredSecret?: string;
  push: (stanza: BinaryNode) => void = () => {};
  /** Cuts the connection without a word. */
  drop = () => {};
  isDown = false;
  onMessage = (message: BinaryNode) => this.acknowledge(message);

  static async start(): Promise<WireServer> {
    const server = new WireServer();
    const { PUBLIC_KEY } = WA_CERT_DETAILS;
    WA_CERT_DETAILS.PUBLIC_KEY = Buffer.from(root.public);
    onTestFinished(() => void Object.assign(WA_CERT_DETAILS, { PUBLIC_KEY }));
    const http = createServer();
    new WebSocketServer({ server: http }).on('connection', (peer) =>
      server.isDown ? peer.terminate() : server.serve(peer),
    );
    server.url = `ws://127.0.0.1:${await listenForTest(http)}/ws/chat`;
    return server;
  }

  stanzas(tag: string): BinaryNode[] {
    return this.received.filter((stanza) => stanza.tag === tag);
  }

  acknowledge({ attrs: { id = '', to = '' } }: BinaryNode, error?: string): void {
    this.push(node('ack', { class: 'message', id, from: to, ...(error && { error }) }));
  }

  /** Without a type the message was delivered. */
  receipt({ attrs: { id = '', to = '' } }: BinaryNode, attrs: { type?: 'read'; offline?: '1' } = {}): void {
    this.push(node('receipt', { id, from: to, t: '1', ...attrs }));
  }

  deliver(attrs: { id: string; from: string } & BinaryNode['attrs'], content: proto.IMessage): void {
    const body = node('plaintext', {}, proto.Message.encode(content).finish());
    this.push(node('message', { type: 'text', t: '1', ...attrs }, [body]));
  }

  /** Until this the client holds back its events, as more may follow of what came while it was away. */
  finishCatchingUp(): void {
    this.push(node('ib', {}, [node('offline', { count: '0' })]));
  }

  /**
   * A phone scans a QR code. The first scan only retires the code's secret, and notifies the device. From then on the
   * phone links by a code with another secret, provided that the device has acknowledged the notification.
   */
  scan(code: string): boolean {
    const [, , identityKey = '', secret = ''] = code.split(',');
    if (this.retiredSecret === undefined) {
      this.retiredSecret = secret;
      this.push(node('notification', { id: 'refresh', from: 's.whatsapp.net', type: 'companion_reg_refresh', t: '1' }));
      return false;
    }
    const isAcknowledged = this.stanzas('ack').some(({ attrs }) => attrs.id === 'refresh');
    if (secret === this.retiredSecret || !isAcknowledged) return false;
    const identity = signedIdentity(Buffer.from(identityKey, 'base64'), Buffer.from(secret, 'base64'));
    const linked = [node('device-identity', {}, identity), node('device', { jid: '12125550100:7@s.whatsapp.net' })];
    this.push(node('iq', { type: 'set', id: 'paired' }, [node('pair-success', {}, linked)]));
    return true;
  }

  private async serve(peer: WebSocket): Promise<void> {
    const frames = on(peer, 'message');
    const { isLogin, push, decode } = await shakeHands(peer, frames);
    this.push = push;
    this.drop = () => peer.terminate();
    const refs = ['reference-1', 'reference-2'].map((ref) => node('ref', {}, ref));
    if (isLogin) push(node('success', { lid: '555:7@lid' }));
    else void this.offering.then(() => push(node('iq', { type: 'set', id: 'pair' }, [node('pair-device', {}, refs)])));

    for await (const [frame] of frames) {
      const stanza = await decode(frame);
      this.received.push(stanza);
      if (stanza.tag === 'message') this.onMessage(stanza);
      if (stanza.tag === 'iq' && stanza.attrs.type !== 'result') this.answer(stanza);
      // A device that has just been linked has to connect anew.
      if (stanza.attrs.id === 'paired') push(node('stream:error', { code: '515' }));
    }
  }

  private answer(query: BinaryNode): void {
    const reply = (type: string, ...content: BinaryNode[]) =>
      this.push(node('iq', { type, id: query.attrs.id ?? '', from: 's.whatsapp.net' }, content));
    const subject = (['contact', 'devices'] as const).find((tag) => childAt(query, 'usync', 'query', tag));
    const trouble = subject && this.trouble[subject];

    if (trouble === 'silence') return;
    if (trouble) reply('error', node('error', { code: String(trouble), text: 'refused' }));
    else if (subject === 'contact') reply('result', node('usync', {}, [node('list', {}, [this.lookUp(query)])]));
    // Enough one-time keys are said to be left, which spares the client making hundreds.
    else if (query.attrs.xmlns === 'encrypt') reply('result', node('count', { value: '800' }), node('digest'));
    else reply('result');
  }

  private lookUp(query: BinaryNode): BinaryNode {
    const phone = String(childAt(query, 'usync', 'list', 'user', 'contact')?.content);
    const account = this.accounts.get(phone);
    const jid = account ?? `${phone.slice(1)}@s.whatsapp.net`;
    return node('user', { jid }, [node('contact', { type: account === null ? 'out' : 'in' })]);
  }
}
