import { qrPrintDataUrl } from '../../platform/qr-code.ts';
import { stripPhoneDigits } from '../../rules/customers/phones.ts';
import { refuse } from '../../rules/refusal.ts';
import { getSignupSettings } from '../../shop/customers/signup/settings.ts';
import { getStatus } from './state.ts';

/** The code that guests scan at the table: it opens a chat with the store, the sign-up keyword already typed. */
export async function signupTableQr() {
  const { keyword } = getSignupSettings();
  const digits = stripPhoneDigits(getStatus().connectedPhone);
  if (!digits) refuse(409, 'Connect WhatsApp first', { code: 'WHATSAPP_NOT_CONNECTED' });
  if (!keyword) refuse(409, 'Set a keyword first', { code: 'KEYWORD_MISSING' });
  const link = `https://wa.me/${digits}?text=${encodeURIComponent(keyword)}`;
  return { link, qr: await qrPrintDataUrl(link, { width: 800, margin: 2 }), phone: `+${digits}`, keyword };
}
