/** Which receipts open the cash drawer. A reprint counts like the first print. */
import { getSettingValue } from '../../db/settings/settings-store.ts';
import { sqlValue } from '../../db/sql.ts';
import { parsed, recordsOf, type StoredRecord, textOf } from '../../print/layouts/order-records.ts';
import { type Fields, fieldsOf, isList, isSafeInteger, parseJson, toNumber } from '../../rules/fields.ts';
import type { PrintTarget } from '../targets.ts';

const DEFAULT_OPENING_METHODS = ['cash', 'card'];

/** The printer's own flag is used only while the shop-wide setting does not exist. */
export function shouldOpenDrawer(printer: PrintTarget, bill: StoredRecord): boolean {
  const enabled = getSettingValue('cash_drawer_pulse_enabled');
  if (enabled === null) return printer.cash_drawer_pulse_enabled === 1;
  return enabled === 'true' && shouldPulseForPayment(bill);
}

function shouldPulseForPayment(bill: StoredRecord): boolean {
  const methods = openingMethods();
  return recordsOf(parsed(fieldsOf(bill).payment_details)).some(
    (payment) => toNumber(payment.amount) > 0 && methods.includes(methodOf(payment)),
  );
}

/** An empty list means no method. Any other value without a method name is invalid, and the defaults apply. */
function openingMethods(): string[] {
  const stored = parseJson(getSettingValue('cash_drawer_pulse_methods'));
  if (!isList(stored)) return DEFAULT_OPENING_METHODS;
  const names = stored.filter((name) => typeof name === 'string').map((name) => name.toLowerCase());
  return names.length > 0 || stored.length === 0 ? names : DEFAULT_OPENING_METHODS;
}

function methodOf({ method, payment_method_id: id }: Fields): string {
  const name = textOf(method).toLowerCase();
  if (name !== 'custom' || !isSafeInteger(id)) return name;
  return sqlValue<string>('SELECT name FROM payment_methods WHERE id = ?').get(id)?.toLowerCase() ?? name;
}
