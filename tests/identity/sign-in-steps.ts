import jwt from 'jsonwebtoken';
import type { Client, Json } from '../support/client.ts';
import type { Register } from '../support/register.ts';
import { emailOf, PASSWORD } from '../support/shop.ts';

export const login = (register: Register, name: string, fields: object = {}) =>
  register.anonymous.post('/api/auth/login', { email: emailOf(name), password: PASSWORD, ...fields });

/** A client that keeps the one token that it got, whatever becomes of it. */
export async function sessionOf(register: Register, name: string, fields: object = {}): Promise<Client> {
  return register.anonymous.withToken((await login(register, name, fields).ok()).access_token);
}

export const claimsOf = (token: string): Json => jwt.decode(token);

/** The statuses with which the sign-in routes and the gateway meet this client's token. */
export async function standingOf(client: Client): Promise<number[]> {
  return [(await client.get('/api/auth/me')).status, (await client.get('/api/staff/approvers')).status];
}

export const fromAddress = (address: string) => ({ 'x-forwarded-for': address });
