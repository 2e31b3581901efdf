/** The only code that loads the client library. It is heavy, so this file is itself imported on first use only. */
import { chmod, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type AuthenticationState,
  type BinaryNode,
  Browsers,
  fetchLatestWaWebVersion,
  makeWASocket,
  normalizeMessageContent,
  useMultiFileAuthState as openMultiFileStore,
  proto,
  type SocketConfig,
  WAMessageStatus,
  type WASocket,
} from 'baileys';
import { errorCode } from '../../rules/errors.ts';
import { silenceCipherSecrets } from './cipher-console.ts';
import type { ClientLibrary, Socket, StatusUpdate } from './client.ts';
import { QrCodes } from './qr-codes.ts';

silenceCipherSecrets();

/** `endpoint` replaces WhatsApp's own address. */
export function baileysLibrary(endpoint: Partial<Pick<SocketConfig, 'waWebSocketUrl'>> = {}): ClientLibrary {
  return {
    latestVersion: async (signal) => (await fetchLatestWaWebVersion({ signal })).version,

    async openCredentialStore(folder) {
      const { state, saveCreds } = await openMultiFileStore(folder);
      const protectFiles = fileProtector(folder);
      const auth: AuthenticationState = {
        creds: state.creds,
        keys: { get: state.keys.get, set: (keys) => Promise.resolve(state.keys.set(keys)).then(protectFiles) },
      };
      return {
        save: () => saveCreds().then(protectFiles),
        createSocket: ({ version, logger, findSentMessage }) =>
          adapt(
            makeWASocket({
              ...endpoint,
              ...(version && { version }),
              auth,
              logger,
              browser: Browsers.macOS('Chrome'),
              markOnlineOnConnect: false,
              syncFullHistory: false,
              getMessage: async ({ id }) => findSentMessage(id ?? '') ?? proto.Message.create({}),
            }),
          ),
      };
    },
  };
}

/** The store makes its files readable by all. This gives a function that restricts those made since it last ran. */
function fileProtector(folder: string): () => Promise<void> {
  let known = new Set<string>();
  const restrict = (name: string) =>
    chmod(join(folder, name), 0o600).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
  return async () => {
    const names = await readdir(folder);
    await Promise.all(names.filter((name) => !known.has(name)).map(restrict));
    known = new Set(names);
  };
}

/**
 * The library holds events back, above all while it catches up after a login, and throws them away when the socket
 * closes. It has confirmed those messages already, so they are flushed before every close.
 */
function adapt(socket: WASocket): Socket {
  let qrCodes: QrCodes | undefined;
  return {
    listen(handlers) {
      const codes = new QrCodes(socket, (qr) => handlers.connection({ qr }));
      qrCodes = codes;
      socket.ev.on('connection.update', ({ qr, ...update }) => {
        if (qr) codes.show(qr);
        if (update.connection === 'close') socket.ev.flush();
        handlers.connection(update);
      });
      socket.ev.on('creds.update', handlers.credentials);
      socket.ev.on('lid-mapping.update', handlers.lidMapping);
      socket.ev.on('messages.update', handlers.statuses);
      // The library has no event for a good acknowledgement, and may hold back the one for a rejection.
      socket.ws.on('CB:ack,class:message', (ack: BinaryNode) => handlers.statuses([statusOfAck(ack)]));
      socket.ev.on('messages.upsert', ({ messages }) => {
        // A chat with disappearing messages wraps each one, and a stop word from there must count too.
        handlers.messages(messages.map(({ key, message }) => ({ key, message: normalizeMessageContent(message) })));
        // A receipt for a message that was still held back comes merged into that message.
        const own = messages.filter(({ key }) => key.fromMe);
        handlers.statuses(
          own.map(({ key, status, messageStubParameters }) => ({ key, update: { status, messageStubParameters } })),
        );
      });
    },
    accountId: () => socket.user?.id,
    onWhatsApp: (address) => socket.onWhatsApp(address),
    phoneOfLid: (address) => socket.signalRepository.lidMapping.getPNForLID(address),
    subscribeToPresence: (address) => socket.presenceSubscribe(address),
    sendPresence: (presence, address) => socket.sendPresenceUpdate(presence, address),
    send: (address, content) => socket.sendMessage(address, content),
    requestPairingCode(digits) {
      qrCodes?.withdraw();
      return socket.requestPairingCode(digits);
    },
    logOut: () => void socket.logout().catch(() => {}),
    end() {
      // At once, because a shutdown does not wait for the close event.
      socket.ev.flush();
      socket.end(undefined).catch(() => {});
    },
  };
}

function statusOfAck({ attrs: { id, error } }: BinaryNode): StatusUpdate {
  const update = error
    ? { status: WAMessageStatus.ERROR, messageStubParameters: [error] }
    : { status: WAMessageStatus.SERVER_ACK };
  return { key: { id, fromMe: true }, update };
}
