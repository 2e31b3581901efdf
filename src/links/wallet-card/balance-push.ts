import { withTxn } from '../../db/connection.ts';
import { log } from '../../platform/log.ts';
import { Outage } from '../outage.ts';
import type { DatabaseStep } from './background-work.ts';
import { buildWalletCardItems, listOldestTombstones, removeTombstone, tombstoneItems } from './balance-items.ts';
import { walletCardBlock } from './program.ts';
import { backOff, dequeue, isoTime, listDueRows, setAsideInvalidPhone } from './queue.ts';
import { asWalletCardError, isKeyRefused, requestService, WalletCardError } from './service.ts';
import { KEY_INVALID, readState, savedWalletCardInfo, walletCardConfig, writeState } from './settings.ts';

export const BATCH_SIZE = 100;

const outage = new Outage();

type Batch = NonNullable<ReturnType<typeof prepareBatch>>;

/** Pushes one batch of due balances, and gives the number of entries that the service took. */
export async function runWalletCardSync(inDatabase: DatabaseStep): Promise<number> {
  const batch = await inDatabase(prepareBatch);
  if (!batch) return 0;
  try {
    if (!batch.programId) throw new WalletCardError('program_required', 400);
    await requestService(batch.config, '/api/v1/balances', { program_id: batch.programId, items: batch.items });
  } catch (error) {
    await inDatabase(() => settleFailure(batch, isKeyRefused(error) ? KEY_INVALID : asWalletCardError(error).message));
    return 0;
  }
  await inDatabase(() => settleSuccess(batch));
  return batch.items.length;
}

/** Null when nothing may be sent, or there is nothing to send. */
function prepareBatch() {
  const config = walletCardConfig();
  if (!config || readState('lastError') === KEY_INVALID) return null;
  const info = savedWalletCardInfo();
  const block = walletCardBlock(info);
  if (block) {
    writeState('lastError', block.code);
    return null;
  }

  return withTxn(() => {
    const { items: balances, sentRows, invalidPhone, noPhone } = buildWalletCardItems(listDueRows(BATCH_SIZE));
    const tombstones = listOldestTombstones();
    const items = [...balances, ...tombstoneItems(tombstones, balances)];
    for (const row of invalidPhone) setAsideInvalidPhone(row);
    for (const row of noPhone) dequeue(row);
    if (items.length > 0) return { config, programId: info?.program_id, items, sentRows, tombstones };
    for (const tombstone of tombstones) removeTombstone(tombstone);
    return null;
  });
}

function settleFailure({ sentRows }: Batch, code: string): void {
  log[outage.noteFailure(code)]('[WalletCard] send failed:', code);
  withTxn(() => {
    for (const row of sentRows) backOff(row, code);
    writeState('lastError', code);
  });
}

function settleSuccess({ sentRows, tombstones }: Batch): void {
  if (outage.end()) log.info('[WalletCard] Balances are sent again');
  withTxn(() => {
    for (const row of sentRows) dequeue(row);
    for (const tombstone of tombstones) removeTombstone(tombstone);
    writeState('lastSyncAt', isoTime());
    writeState('lastError', '');
  });
}
