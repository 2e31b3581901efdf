import { qrCardPng } from '../../../platform/qr-code.ts';
import { fillPlaceholders } from '../../../print/labels/placeholders.ts';
import { formatCardCode } from '../../../rules/customers/card-numbers.ts';
import { roundMajor } from '../../../rules/money.ts';
import { formatNumberForTenant } from '../../../rules/regional/formats.ts';
import { getRegionalSnapshot, getTenantMinorUnitFactor } from '../../settings/regional.ts';
import { requireCustomerCode } from '../card-numbers.ts';
import { getStampBalance } from '../stamps/balances.ts';
import { getWalletBalance } from '../wallet.ts';
import type { Member } from './enrolment.ts';
import { getSignupTerms } from './settings.ts';

/** The link to the wallet-card service, which is in a higher layer. Both give null while it is not connected. */
export interface WalletCardIssuer {
  walletCardLink(customerId: string, phoneE164: string): string | null;
  issueWalletCard(member: Member, phoneE164: string): Promise<string | null>;
}

export interface CardReply {
  text: string;
  /** The card's QR code as PNG bytes. */
  image: Buffer;
  customerId: string;
  /** For the sender to run once this reply has gone out. Yields the text of one further message, or nothing. */
  followUp?: () => Promise<string | null>;
}

/** Reads its data synchronously, and throws synchronously if that fails. Only the picture is awaited. */
export function cardReply(
  member: Member,
  template: string,
  phone: string,
  cards: WalletCardIssuer,
): Promise<CardReply> {
  const code = requireCustomerCode(member.id);
  const text = fillPlaceholders(template, placeholderValues(member, code));
  const link = cards.walletCardLink(member.id, phone);
  const followUp = async () => {
    const issued = await cards.issueWalletCard(member, phone);
    return issued && linkLine(issued);
  };
  const reply = link ? { text: `${text}\n\n${linkLine(link)}` } : { text, followUp };
  return qrCardPng(code).then((image) => ({ ...reply, image, customerId: member.id }));
}

function linkLine(link: string): string {
  return `📲 ${link}`;
}

function placeholderValues(member: Member, code: string) {
  const stamps = getStampBalance(member.id);
  const terms = getSignupTerms();
  return {
    name: member.name,
    code: formatCardCode(code),
    every: stamps.rewardEvery,
    progress: stamps.progress,
    needed: stamps.stampsPerReward,
    gifts: stamps.rewardsAvailable,
    balance: formatGuestAmount(getWalletBalance(member.id)),
    percent: formatGuestNumber(terms.percent),
    bonus: formatGuestAmount(terms.bonus),
  };
}

function formatGuestAmount(value: number): string {
  return formatGuestNumber(roundMajor(value, getTenantMinorUnitFactor()));
}

function formatGuestNumber(value: number): string {
  const { country, preferences } = getRegionalSnapshot();
  return formatNumberForTenant(value, country, preferences);
}
