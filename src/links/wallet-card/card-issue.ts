/** The card for a guest who signed up through the bot. The number that they wrote from counts as verified. */
import { withTxn } from '../../db/connection.ts';
import { sql, sqlValue } from '../../db/sql.ts';
import { log } from '../../platform/log.ts';
import { hasDateForm } from '../../rules/business-date.ts';
import { findCustomer, parseStorePhone } from '../../shop/customers/records.ts';
import type { WalletCardIssuer } from '../../shop/customers/signup/card-reply.ts';
import type { Member } from '../../shop/customers/signup/enrolment.ts';
import { beginWork, type DatabaseStep, isAbandoned } from './background-work.ts';
import { isoTime, queueCustomer } from './queue.ts';
import { asWalletCardError, requestService } from './service.ts';
import { connectedProgram } from './settings.ts';
import { triggerWalletCardSync } from './sync.ts';

const CARD_URL_RE = /^https:\/\/\S+$/;

const issuing = new Map<string, Promise<string | null>>();

/** To be handed to the sign-up dialogue. */
export const walletCardIssuer: WalletCardIssuer = { walletCardLink, issueWalletCard };

/** A card that was issued for the customer's earlier number is not offered for a new one. */
function walletCardLink(customerId: string, phoneE164: string): string | null {
  const link = sqlValue<string>('SELECT card_url FROM wallet_card_links WHERE customer_id = ? AND phone_e164 = ?');
  return link.get(customerId, phoneE164) ?? null;
}

/** Never fails, so that no sign-up fails for its card. A double tap on the keyword issues one card. */
function issueWalletCard(member: Member, phone: string): Promise<string | null> {
  const pending =
    issuing.get(member.id) ??
    issue(member, phone, beginWork())
      .catch((error: unknown) => {
        if (!isAbandoned(error)) log.warn('[WalletCard] card issue failed:', asWalletCardError(error).message);
        return null;
      })
      .finally(() => issuing.delete(member.id));
  issuing.set(member.id, pending);
  return pending;
}

async function issue(member: Member, verifiedPhone: string, inDatabase: DatabaseStep): Promise<string | null> {
  const known = await inDatabase(() => {
    const service = connectedProgram();
    const phone = parseStorePhone(verifiedPhone)?.e164;
    if (!service || !phone) return null;
    return { service, phone, link: walletCardLink(member.id, phone), birthday: findCustomer(member.id)?.birthday };
  });
  if (!known || known.link) return known?.link ?? null;

  const at = isoTime();
  const { card_url } = await requestService(known.service, '/api/v1/customers', {
    program_id: known.service.programId,
    phone: known.phone,
    full_name: member.name,
    birth_date: hasDateForm(known.birthday) ? known.birthday : undefined,
    consent_pd: { at, source: 'pellic-whatsapp' },
  });
  const link = typeof card_url === 'string' && CARD_URL_RE.test(card_url) ? card_url : null;
  await inDatabase(() => recordIssue(member.id, known.phone, link, at));
  void triggerWalletCardSync();
  return link;
}

function recordIssue(customerId: string, phone: string, link: string | null, at: string): void {
  const save =
    'INSERT OR REPLACE INTO wallet_card_links (customer_id, phone_e164, card_url, created_at) VALUES (?, ?, ?, ?)';
  withTxn(() => {
    if (link) sql(save).run(customerId, phone, link, at);
    queueCustomer(customerId, at);
  });
}
