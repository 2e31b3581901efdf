/** What the owner does with the link: look at it, connect it, send everything again, disconnect it. */
import { withTxn } from '../../db/connection.ts';
import { bindToDatabase } from '../../db/maintenance/admission.ts';
import { sql } from '../../db/sql.ts';
import { host } from '../../platform/host.ts';
import { log } from '../../platform/log.ts';
import { type Fields, trimmedText } from '../../rules/fields.ts';
import { refuse } from '../../rules/refusal.ts';
import { abandonWork } from './background-work.ts';
import { walletCardUnlinkedCount } from './counter-cards.ts';
import { fetchWalletCardInfo, type WalletCardInfo, walletCardBlock } from './program.ts';
import { queueAllWalletCardCustomers, walletCardQueueSize } from './queue.ts';
import {
  asWalletCardError,
  isKeyRefused,
  normalizeServiceUrl,
  type WalletCardConfig,
  WalletCardError,
} from './service.ts';
import {
  eraseConnection,
  KEY_INVALID,
  readState,
  savedWalletCardInfo,
  storeConnection,
  walletCardConfig,
} from './settings.ts';
import { triggerWalletCardSync } from './sync.ts';

const MAX_KEY_LENGTH = 80;

/** Their rows point at one program of one service. */
const CARD_TABLES = ['wallet_card_links', 'wallet_card_passes', 'wallet_card_unlinked'];
const QUEUE_TABLES = ['wallet_card_sync_queue', 'wallet_card_phone_tombstones'];

export function getWalletCardStatus() {
  const config = walletCardConfig();
  const info = savedWalletCardInfo();
  const { queued, invalidPhone } = walletCardQueueSize();
  return {
    connected: config !== null,
    url: config?.url ?? '',
    key_hint: config ? `****${config.key.slice(-4)}` : '',
    info,
    queued,
    invalid_phone: invalidPhone,
    unlinked_cards: walletCardUnlinkedCount(),
    block: config && walletCardBlock(info),
    last_sync_at: readState('lastSyncAt') || null,
    last_error: readState('lastError') || null,
  };
}

/** Stores nothing until the service has accepted the key and its card program matches the till's loyalty settings. */
export async function connectWalletCard(fields: Fields) {
  const url = normalizeServiceUrl(fields.url);
  const key = trimmedText(fields.key);
  if (!url || !key || key.length > MAX_KEY_LENGTH) refuse(400, 'Invalid address or key', { code: 'invalid_input' });
  if (!host().secureStorage.isEncryptionAvailable()) {
    refuse(503, 'Secure storage is not available on this device, so the access key cannot be saved', {
      code: 'encryption_unavailable',
    });
  }
  const inSameDatabase = bindToDatabase();
  const info = await fetchWalletCardInfo({ url, key }, trimmedText(fields.program_id)).catch(refuseConnection);
  return inSameDatabase(() => connectTo({ url, key }, info));
}

function connectTo(config: WalletCardConfig, info: WalletCardInfo) {
  const block = walletCardBlock(info);
  if (block) refuse(400, 'The card counts differently from the till', block);
  withTxn(() => {
    storeConnection(config, info);
    empty(CARD_TABLES);
    queueAllWalletCardCustomers();
  });
  abandonWork();
  void triggerWalletCardSync();
  return getWalletCardStatus();
}

function refuseConnection(error: unknown): never {
  if (!(error instanceof WalletCardError)) log.error('[WalletCard] connect failed:', error);
  const rejected = 'Wallet card service rejected the connection';
  if (isKeyRefused(error)) refuse(400, rejected, { code: KEY_INVALID });
  const { message: code, status } = asWalletCardError(error);
  if (status === 400) refuse(400, rejected, { code });
  refuse(code === 'offline' ? 503 : 502, rejected, { code });
}

export function syncWalletCardsNow() {
  if (!walletCardConfig()) refuse(409, 'Not connected', { code: 'not_connected' });
  queueAllWalletCardCustomers();
  void triggerWalletCardSync();
  return getWalletCardStatus();
}

export function disconnectWalletCard() {
  withTxn(() => {
    eraseConnection();
    empty([...CARD_TABLES, ...QUEUE_TABLES]);
  });
  abandonWork();
  return getWalletCardStatus();
}

function empty(tables: readonly string[]): void {
  for (const table of tables) sql(`DELETE FROM ${table}`).run();
}
