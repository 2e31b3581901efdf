/** Chat addresses: to a phone number's for a send, and back from a local id (LID) for a message that came in. */
import { parsePhoneNumberFromString } from 'libphonenumber-js/max';
import type { Socket } from './client.ts';
import { isActiveSocket, service } from './state.ts';
import { abortable } from './work.ts';

export const PERSONAL_CHAT_SUFFIX = '@s.whatsapp.net';
export const GROUP_SUFFIX = '@g.us';
export const STATUS_BROADCAST = 'status@broadcast';
const LID_SUFFIX = '@lid';

/** The part before the server and the device number. */
function userFromJid(address: string): string {
  return address.replace(/[@:].*/s, '');
}

export function phoneOfAddress(address: string): string {
  return `+${userFromJid(address)}`;
}

/** Null for a number that is not on WhatsApp. When WhatsApp cannot be asked, the send goes ahead on a guess. */
export async function resolveJid(phoneE164: string, socket: Socket, signal: AbortSignal): Promise<string | null> {
  const phone = parsePhoneNumberFromString(phoneE164);
  if (!phone?.isValid() && !phone?.isPossible()) return null;
  const address = phone.number.slice(1) + PERSONAL_CHAT_SUFFIX;
  try {
    const [account] = (await abortable(() => socket.onWhatsApp(address), signal)) ?? [];
    return account?.exists ? account.jid : null;
  } catch {
    return address;
  }
}

/** The personal-chat address behind a LID, or the address as it is. */
export async function translateJid(
  address: string,
  alternative: string | undefined,
  socket: Socket,
  signal: AbortSignal,
): Promise<string> {
  if (!address.endsWith(LID_SUFFIX)) return address;
  const cached = service.lidToPhoneMap.get(userFromJid(address));
  if (cached) return cached;

  const carried = alternative?.endsWith(LID_SUFFIX) ? undefined : alternative;
  const phone = carried || (await lookUpLid(address, socket, signal));
  return phone && isActiveSocket(socket) ? rememberLid(address, phone) : address;
}

async function lookUpLid(address: string, socket: Socket, signal: AbortSignal): Promise<string | null> {
  const found = await abortable(() => socket.phoneOfLid(address), signal).catch(() => null);
  return found && userFromJid(found);
}

export function rememberLid(lid: string, phone: string): string {
  const address = phone.includes('@') ? phone : phone + PERSONAL_CHAT_SUFFIX;
  service.lidToPhoneMap.set(userFromJid(lid), address);
  return address;
}
