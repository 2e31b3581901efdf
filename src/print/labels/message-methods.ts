/*
 * Words a payment method for message text: a known one gets its translated label, an empty one
 * reads as unknown, others are capitalised and passed through stripLinkSchemes.
 */
import { stripLinkSchemes } from '../../rules/whatsapp/message-text.ts';
import { printLabel } from './catalogue.ts';
import { PAYMENT_METHOD_CONCEPTS } from './vocabulary.ts';

/** A payment method as a WhatsApp report names it. */
export function localizeWhatsAppPaymentMethod(language: string, method: string): string {
  const concept = method ? PAYMENT_METHOD_CONCEPTS.get(method.trim().toLowerCase()) : 'common.unknown';
  return concept ? printLabel(language, concept) : stripLinkSchemes(method.charAt(0).toUpperCase() + method.slice(1));
}
