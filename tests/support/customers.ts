import type { Client, Json } from './client.ts';

/** The stored row of a new customer. */
export async function addCustomer(staff: Client, fields: Record<string, unknown> = {}): Promise<Json> {
  return (await staff.post('/api/customers', { name: 'Aida', ...fields }).ok()).customer;
}

/** Unless told otherwise, every item earns a stamp and five stamps buy a gift. */
export function enableStampCard(
  owner: Client,
  { rewardEvery = 6, categoryIds = [] }: { rewardEvery?: number; categoryIds?: string[] } = {},
): Promise<Json> {
  const settings = { stamps_enabled: true, stamps_reward_every: rewardEvery, stamps_category_ids: categoryIds };
  return owner.put('/api/settings/loyalty', settings).ok();
}

/** Gives the stamp balance afterwards. */
export function giveStamps(owner: Client, customer: { id: string }, quantity: number): Promise<Json> {
  return owner.post(`/api/customers/${customer.id}/stamps/adjust`, { quantity }).ok();
}

/** Fills a customer's wallet through the import from another programme. It works only once per phone number. */
export function giveBonus(owner: Client, { name, phone }: { name: string; phone: string }, balance: number) {
  const batch = { source: 'Paper cards', entries: [{ name, phone, balance }], dry_run: false };
  return owner.post('/api/customers/loyalty-import', batch).ok();
}
