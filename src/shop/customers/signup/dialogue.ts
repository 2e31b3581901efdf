/**
 * The sign-up bot: keyword, name, card. It sends nothing itself, and takes the number that a message came from as the
 * guest's. A message is decided and written before anything is waited for, so two in a row cannot overtake each other.
 */
import { withTxn } from '../../../db/connection.ts';
import type { LoyaltySignupSessionRow } from '../../../db/rows/customers.ts';
import { sql } from '../../../db/sql.ts';
import { ago, now } from '../../../db/timestamps.ts';
import { matchesKeyword, parseSignupReply } from '../../../rules/customers/signup-messages.ts';
import { MINUTE_MS } from '../../../rules/durations.ts';
import { findCustomerByPhone } from '../records.ts';
import { type CardReply, cardReply, type WalletCardIssuer } from './card-reply.ts';
import { createOrReactivateCustomer } from './enrolment.ts';
import { getSignupSettings } from './settings.ts';

const SESSION_TTL_MINUTES = 30;
const RETURNING_REPLY_COOLDOWN_MINUTES = 10;

export type BotReply = Pick<CardReply, 'text'> & Partial<CardReply>;

/** Gives what to send back: one reply, or none when the message does not concern the bot. */
export async function handleSignupMessage(phone: string, body: string, cards: WalletCardIssuer): Promise<BotReply[]> {
  const { enabled, keyword, messages } = getSignupSettings();
  if (!enabled || !keyword) return [];
  sql('DELETE FROM loyalty_signup_sessions WHERE updated_at < ?').run(minutesAgo(SESSION_TTL_MINUTES));
  const session = sql<LoyaltySignupSessionRow>('SELECT * FROM loyalty_signup_sessions WHERE phone_e164 = ?').get(phone);

  if (matchesKeyword(body, keyword)) {
    const customer = findCustomerByPhone(phone);
    if (customer?.is_active !== 1) {
      saveSession(phone, 'name', 0);
      return [{ text: messages.askName }];
    }
    const sentAt = session?.last_card_sent_at ?? '';
    // One that is dated later than now was sent before the clock was set back.
    if (sentAt > minutesAgo(RETURNING_REPLY_COOLDOWN_MINUTES) && sentAt <= now()) return [];
    const card = cardReply(customer, messages.returning, phone, cards);
    saveSession(phone, 'done', 0, now());
    return [await card];
  }
  if (!session || session.step === 'done') return [];

  const guest = parseSignupReply(body, Date.now());
  if (guest) {
    const member = withTxn(() => {
      endSession(phone);
      return createOrReactivateCustomer(phone, guest.name, guest.birthday);
    });
    return [await cardReply(member, messages.welcome, phone, cards)];
  }
  if (session.attempts >= 1) {
    endSession(phone);
    return [];
  }
  saveSession(phone, 'name', session.attempts + 1);
  return [{ text: messages.nameInvalid }];
}

function saveSession(phone: string, step: 'name' | 'done', attempts: number, cardSentAt: string | null = null): void {
  sql(
    `INSERT INTO loyalty_signup_sessions (phone_e164, step, attempts, updated_at, last_card_sent_at) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (phone_e164) DO UPDATE SET step = excluded.step, attempts = excluded.attempts,
       updated_at = excluded.updated_at, last_card_sent_at = COALESCE(excluded.last_card_sent_at, last_card_sent_at)`,
  ).run(phone, step, attempts, now(), cardSentAt);
}

function endSession(phone: string): void {
  sql('DELETE FROM loyalty_signup_sessions WHERE phone_e164 = ?').run(phone);
}

function minutesAgo(minutes: number): string {
  return ago(minutes * MINUTE_MS);
}
