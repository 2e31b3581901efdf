import { sqlValue } from '../../src/db/sql.ts';
import type { Role } from '../../src/rules/access/roles.ts';
import { Client } from './client.ts';
import { Register, type RegisterOptions, runForFile } from './register.ts';

export const PASSWORD = 'correct horse';
export const MASTER_PIN = '9731';
export const APPROVAL_PINS = { owner: '4826', manager: '5937' } as const;

const ONE_HOUR_MS = 3_600_000;

export const emailOf = (name: string) => `${name}@example.invalid`;

export interface ShopOptions extends Omit<RegisterOptions, 'prepare'> {
  /** Fields of the first-run request. Without any: an empty table-service shop in New York, trading in dollars. */
  setup?: Record<string, unknown>;
  prepare?: (shop: Shop) => Promise<unknown>;
}

/** A signed-in member of staff. */
export type Staff = Client & { id: string };

export class Shop extends Register {
  /** Assigned when the shop has been set up. */
  owner!: Staff;

  /** Hires someone in this role unless they already work here, and signs them in. */
  async as(role: Role, name: string = role): Promise<Staff> {
    if (!idOf(name)) {
      const pin = name === 'manager' ? APPROVAL_PINS.manager : undefined;
      await this.owner.post('/api/staff', { name, email: emailOf(name), password: PASSWORD, role, pin }).ok();
    }
    return signIn(this, name);
  }

  /** Writes settings through the API. */
  async set(settings: Record<string, unknown>): Promise<void> {
    for (const [key, value] of Object.entries(settings)) await this.owner.put(`/api/settings/${key}`, { value }).ok();
  }
}

/** `useRegister`, with first-run setup done. */
export function useShop({ setup, prepare, ...options }: ShopOptions = {}): Shop {
  const shop = new Shop();
  return runForFile(shop, {
    ...options,
    async prepare() {
      await shop.anonymous.post('/api/auth/setup/initialize', setupRequest(setup)).ok();
      shop.owner = signIn(shop, 'owner');
      await prepare?.(shop);
    },
  });
}

export function setupRequest(overrides: Record<string, unknown> = {}): Record<string, unknown> {
  return {
    name: 'Olive Owner',
    email: emailOf('owner'),
    password: PASSWORD,
    master_pin: MASTER_PIN,
    owner_approval_pin: APPROVAL_PINS.owner,
    owner_approval_pin_confirmation: APPROVAL_PINS.owner,
    terms_accepted: true,
    store_name: 'Corner Café',
    country: 'US',
    currency: 'USD',
    timezone: 'America/New_York',
    language: 'en',
    setup_profile: 'empty',
    service_model: 'finedine',
    ...overrides,
  };
}

function idOf(name: string): string | undefined {
  return sqlValue<string>('SELECT id FROM users WHERE email = ?').get(emailOf(name));
}

/** Signs in again whenever a test has moved the clock far, so that no test has to think of token lifetimes. */
function signIn(shop: Shop, name: string): Staff {
  let session: { token: Promise<string>; since: number } | undefined;
  const token = () => {
    if (!session || Date.now() < session.since || Date.now() > session.since + ONE_HOUR_MS) {
      const login = shop.anonymous.post('/api/auth/login', { email: emailOf(name), password: PASSWORD }).ok();
      session = { token: login.then((body) => body.access_token), since: Date.now() };
    }
    return session.token;
  };
  return Object.assign(new Client(shop.anonymous.origin, token), { id: idOf(name) ?? '' });
}
