/** Cards that guests take by themselves from the QR code at the counter, and their link to the till's customers. */
import { withTxn } from '../../db/connection.ts';
import type { CustomerRow, WalletCardUnlinkedRow } from '../../db/rows/customers.ts';
import { one, sql, sqlValue, updateRow } from '../../db/sql.ts';
import { now } from '../../db/timestamps.ts';
import { log } from '../../platform/log.ts';
import { hasDateForm } from '../../rules/business-date.ts';
import type { ParsedPhone } from '../../rules/customers/phones.ts';
import { type Fields, fieldsOf, isFiniteNumber, toText, trimmedText } from '../../rules/fields.ts';
import { ensureCustomerCode } from '../../shop/customers/card-numbers.ts';
import { findCustomerByPhone, parseStorePhone } from '../../shop/customers/records.ts';
import { createOrReactivateCustomer } from '../../shop/customers/signup/enrolment.ts';
import { Outage } from '../outage.ts';
import { type DatabaseStep, isAbandoned } from './background-work.ts';
import { recordsOf } from './program.ts';
import { queueCustomer } from './queue.ts';
import { asWalletCardError, isKeyRefused, requestService, type WalletCardConfig } from './service.ts';
import { connectedProgram, KEY_INVALID, readState, writeState } from './settings.ts';

const EVENTS_PER_PAGE = 50;
const RETRIES_PER_RUN = 10;
const MIN_NATIONAL_DIGITS = 6;

const FEED_FORBIDDEN = 'signups_forbidden';
const FEED_UNREACHABLE = 'signups_unreachable';

const feedOutage = new Outage();

type IssuedCard = Pick<WalletCardUnlinkedRow, 'serial' | 'remote_customer_id'>;
type LinkResult = 'linked' | 'customer_missing' | 'no_phone' | 'retry_later';

export function walletCardUnlinkedCount(): number {
  return one(sqlValue<number>('SELECT COUNT(*) FROM wallet_card_unlinked').get());
}

/** Reads one page of the service's feed, and tries the cards again that have waited longest for their link. */
export async function pullWalletCardSignups(inDatabase: DatabaseStep): Promise<void> {
  const service = await inDatabase(() => readState('lastError') !== KEY_INVALID && connectedProgram());
  if (!service) return;
  try {
    const after = encodeURIComponent(await inDatabase(() => readState('eventsAfter') || '0'));
    const page = await requestService(
      service,
      `/api/v1/events?after=${after}&limit=${EVENTS_PER_PAGE}&types=pass.issued`,
    );
    for (const card of issuedCards(page, service.programId)) {
      const result = await tryToLink(card, service, inDatabase);
      if (result !== 'linked') log.warn('[WalletCard] card not linked yet:', card.serial, result);
    }
    await inDatabase(() => advanceCursor(page));
    for (const card of await inDatabase(longestUnlinked)) await tryToLink(card, service, inDatabase, 'debug');
    await inDatabase(clearFeedError);
  } catch (error) {
    if (isAbandoned(error)) throw error;
    await inDatabase(() => recordFeedError(error));
  }
}

function issuedCards(page: Fields, programId: unknown): IssuedCard[] {
  return recordsOf(page.data).flatMap((event) => {
    const { pass, customer } = fieldsOf(event.data);
    const { serial, program_id } = fieldsOf(pass);
    const card = {
      serial: toText(serial ?? '').toUpperCase(),
      remote_customer_id: toText(fieldsOf(customer).id ?? ''),
    };
    const isOurs = event.type === 'pass.issued' && program_id === programId;
    return isOurs && card.serial && card.remote_customer_id ? [card] : [];
  });
}

function advanceCursor({ next_after, data }: Fields): void {
  if (isFiniteNumber(next_after)) writeState('eventsAfter', String(next_after));
  else if (recordsOf(data).length > 0) log.warn('[WalletCard] events page without next_after');
}

function clearFeedError(): void {
  if (feedOutage.end()) log.info('[WalletCard] New cards are read again');
  if ([FEED_FORBIDDEN, FEED_UNREACHABLE].includes(readState('lastError'))) writeState('lastError', '');
}

/** A key that merely lacks the right to read the feed can still push balances. */
function recordFeedError(error: unknown): void {
  const { message: code, status } = asWalletCardError(error);
  log[feedOutage.noteFailure(code)]('[WalletCard] reading new cards failed:', code);
  if (status === 401) writeState('lastError', KEY_INVALID);
  else if (status === 403) writeState('lastError', FEED_FORBIDDEN);
  else if (code !== 'offline') writeState('lastError', FEED_UNREACHABLE);
}

/** One card's failure is recorded and never stops the feed, unless the key was refused. */
async function tryToLink(
  card: IssuedCard,
  config: WalletCardConfig,
  inDatabase: DatabaseStep,
  level: 'warn' | 'debug' = 'warn',
): Promise<LinkResult> {
  const result = await linkIssuedCard(card, config, inDatabase).catch((error: unknown): LinkResult => {
    if (isKeyRefused(error) || isAbandoned(error)) throw error;
    log[level]('[WalletCard] linking a card failed:', card.serial);
    return 'retry_later';
  });
  await inDatabase(() => (result === 'linked' ? forgetUnlinked(card) : recordUnlinked(card, result)));
  return result;
}

async function linkIssuedCard(
  card: IssuedCard,
  config: WalletCardConfig,
  inDatabase: DatabaseStep,
): Promise<LinkResult> {
  const hasPass = () => sqlValue<1>('SELECT 1 FROM wallet_card_passes WHERE serial = ?').get(card.serial);
  if (await inDatabase(hasPass)) return 'linked';
  let answer: Fields;
  try {
    answer = await requestService(config, `/api/v1/customers/${encodeURIComponent(card.remote_customer_id)}`);
  } catch (error) {
    if (isKeyRefused(error)) throw error;
    return asWalletCardError(error).status === 404 ? 'customer_missing' : 'retry_later';
  }
  return inDatabase(() => withTxn(() => linkToHolder(card.serial, fieldsOf(answer.customer))));
}

function linkToHolder(serial: string, holder: Fields): LinkResult {
  const phone = parseStorePhone(holder.phone);
  if (!phone) return 'no_phone';
  const known = findTillGuestByPhone(phone);
  if (known && known.is_active !== 1)
    updateRow<CustomerRow>('customers', known.id, { is_active: 1, updated_at: now() });
  const birthday = hasDateForm(holder.birth_date) ? holder.birth_date : null;
  const { id } = known ?? createOrReactivateCustomer(phone.e164, trimmedText(holder.full_name) || phone.e164, birthday);
  ensureCustomerCode(id);
  sql('INSERT OR IGNORE INTO wallet_card_passes (serial, customer_id, created_at) VALUES (?, ?, ?)').run(
    serial,
    id,
    now(),
  );
  queueCustomer(id);
  return 'linked';
}

/** Also finds a customer whose phone the till holds in a national form. */
function findTillGuestByPhone({ e164, countryCode }: ParsedPhone): CustomerRow | undefined {
  const national = e164.slice(countryCode.length);
  return findCustomerByPhone(e164, ...[national, `0${national}`].filter(({ length }) => length >= MIN_NATIONAL_DIGITS));
}

function longestUnlinked(): IssuedCard[] {
  return sql<IssuedCard>('SELECT serial, remote_customer_id FROM wallet_card_unlinked ORDER BY updated_at LIMIT ?').all(
    RETRIES_PER_RUN,
  );
}

function recordUnlinked(card: IssuedCard, reason: LinkResult): void {
  sql(
    `INSERT INTO wallet_card_unlinked (serial, remote_customer_id, reason, created_at, updated_at)
     VALUES (@serial, @remote_customer_id, @reason, @at, @at)
     ON CONFLICT (serial) DO UPDATE SET reason = @reason, attempts = attempts + 1, updated_at = @at`,
  ).run({ ...card, reason, at: now() });
}

function forgetUnlinked({ serial }: IssuedCard): void {
  sql('DELETE FROM wallet_card_unlinked WHERE serial = ?').run(serial);
}
