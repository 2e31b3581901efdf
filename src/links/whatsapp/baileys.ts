/** The only code that loads the client library. It is heavy, so this file is itself imported on first use only. */
import { chmod, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type AuthenticationState,
  Browsers,
  fetchLatestWaWebVersion,
  makeWASocket,
  normalizeMessageContent,
  useMultiFileAuthState as openMultiFileStore,
  proto,
  type SocketConfig,
  type WASocket,
} from 'baileys';
import { errorCode } from '../../rules/errors.ts';
import { silenceCipherSecrets } from './cipher-console.ts';
import type { ClientLibrary, Socket } from './client.ts';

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

function adapt(socket: WASocket): Socket {
  return {
    listen(handlers) {
      socket.ev.on('connection.update', handlers.connection);
      socket.ev.on('creds.update', handlers.credentials);
      socket.ev.on('lid-mapping.update', handlers.lidMapping);
      socket.ev.on('messages.update', handlers.statuses);
      // A chat with disappearing messages wraps each one, and a stop word from there must count too.
      socket.ev.on('messages.upsert', ({ messages }) =>
        handlers.messages(messages.map(({ key, message }) => ({ key, message: normalizeMessageContent(message) }))),
      );
    },
    accountId: () => socket.user?.id,
    onWhatsApp: (address) => socket.onWhatsApp(address),
    phoneOfLid: (address) => socket.signalRepository.lidMapping.getPNForLID(address),
    subscribeToPresence: (address) => socket.presenceSubscribe(address),
    sendPresence: (presence, address) => socket.sendPresenceUpdate(presence, address),
    send: (address, content) => socket.sendMessage(address, content),
    requestPairingCode: (digits) => socket.requestPairingCode(digits),
    logOut: () => void socket.logout().catch(() => {}),
    end: () => void socket.end(undefined).catch(() => {}),
  };
}
