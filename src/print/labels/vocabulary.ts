import type { PrintConceptId } from './concepts.ts';

// Maps, not records: the keys looked up are stored texts, and a payment method may well be named "constructor".

export const PAYMENT_METHOD_CONCEPTS: ReadonlyMap<string, PrintConceptId> = new Map([
  ['cash', 'pos.methodCash'],
  ['card', 'pos.methodCard'],
  ['wallet', 'pos.methodWallet'],
]);

export const ORDER_TYPE_CONCEPTS: ReadonlyMap<string, PrintConceptId> = new Map([
  ['dine_in', 'pos.orderTypeDineIn'],
  ['delivery', 'pos.orderTypeDelivery'],
  ['online', 'pos.orderTypeOnline'],
  ['takeaway', 'pos.orderTypeTakeaway'],
]);

export const ROLE_CONCEPTS: ReadonlyMap<string, PrintConceptId> = new Map([
  ['owner', 'staff.roleOwner'],
  ['manager', 'staff.roleManager'],
  ['cashier', 'staff.roleCashier'],
  ['server', 'staff.roleServer'],
  ['chef', 'staff.roleChef'],
]);
