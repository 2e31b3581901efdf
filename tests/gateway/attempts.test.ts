import { beforeEach, expect, it } from 'vitest';
import { checkLoginRateLimit, incrementFailedLogin } from '../../src/shop/identity/login-lockout.ts';
import {
  checkPinRateLimit,
  forgiveLoginPinAttempt,
  isLoginPinLocked,
  isPinRateLimited,
  recordLoginPinFailure,
  withPinVerificationLock,
} from '../../src/shop/identity/pin-attempts.ts';
import { clock, TEST_START } from '../support/clock.ts';

const times = <T>(count: number, action: () => T) => Array.from({ length: count }, action);

beforeEach(() => clock.set(TEST_START));

it('locks an address for fifteen minutes from its fifth failure, however old the others are', () => {
  expect(times(4, () => incrementFailedLogin('203.0.113.9'))).toEqual([4, 3, 2, 1]);
  clock.advance({ days: 3 });
  expect(incrementFailedLogin('::FFFF:203.0.113.9')).toBe(0);
  clock.advance({ minutes: 14, seconds: 1 });
  expect(checkLoginRateLimit('203.0.113.9')).toEqual({ allowed: false, waitMinutes: 1 });
  clock.advance({ seconds: 59 });
  expect(checkLoginRateLimit('203.0.113.9')).toEqual({ allowed: true });
  expect(incrementFailedLogin('203.0.113.9')).toBe(4);
});

it('allows five approval attempts a key, in a window that runs from the first', () => {
  checkPinRateLimit('void');
  clock.advance({ minutes: 10 });
  expect(times(5, () => checkPinRateLimit('void'))).toEqual([true, true, true, true, false]);
  clock.advance({ minutes: 5 });
  expect([isPinRateLimited('void'), isPinRateLimited('refund')]).toEqual([true, false]);
  clock.advance({ seconds: 1 });
  expect(isPinRateLimited('void')).toBe(false);
});

it('lets a correct login PIN wash out no earlier failure', () => {
  times(4, () => recordLoginPinFailure('till'));
  recordLoginPinFailure('till');
  forgiveLoginPinAttempt('till');
  expect(isLoginPinLocked('till')).toBe(false);
  recordLoginPinFailure('till');
  expect(isLoginPinLocked('till')).toBe(true);
});

it('verifies the PINs of one key in turn, past a failure, and those of other keys meanwhile', async () => {
  const steps: string[] = [];
  const verify = (key: string, name: string) =>
    withPinVerificationLock(key, async () => {
      steps.push(`${name} begins`);
      await new Promise(setImmediate);
      steps.push(`${name} ends`);
      if (name === 'a1') throw new Error('broken hash');
    });
  const outcomes = await Promise.allSettled([verify('a', 'a1'), verify('a', 'a2'), verify('b', 'b1')]);
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
  expect(steps.filter((step) => step.startsWith('a'))).toEqual(['a1 begins', 'a1 ends', 'a2 begins', 'a2 ends']);
  expect(steps.indexOf('b1 begins')).toBeLessThan(steps.indexOf('a1 ends'));
});
