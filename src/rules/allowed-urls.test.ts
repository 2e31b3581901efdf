/*
 * Runs four address checks over one table, where each row holds a check, the addresses it must
 * accept and those it must refuse.
 */
import { expect, it } from 'vitest';
import {
  isAllowedLocalWindowUrl,
  isSafeExternalUrl,
  isSafeWhatsAppShareUrl,
  isTelegramApiUrl,
} from './allowed-urls.ts';

/**
 * The token is 24 characters long, within the 20 to 100 that the check wants, so the refused
 * addresses built on it fail for what follows the token.
 */
const BOT = `https://api.telegram.org/bot123456:${'a_-9'.repeat(6)}`;

it.each([
  [
    'a window',
    (url: string) => isAllowedLocalWindowUrl(url, 3001, '192.168.1.20'),
    ['', 'about:blank', 'http://localhost:3001/orders?x=1', 'http://[::1]:3001', 'http://192.168.1.20:3001/#top'],
    ['https://localhost:3001', 'http://me@localhost:3001', 'http://localhost:3002', 'http://192.168.1.21:3001', '/x'],
  ],
  [
    'the browser',
    isSafeExternalUrl,
    ['http://a.example', 'HTTPS://a.example'],
    ['file:///etc/passwd', 'javascript:1', 'x'],
  ],
  [
    'a share link',
    isSafeWhatsAppShareUrl,
    ['https://wa.me/', 'https://wa.me/15550100?text=Hi%20there'],
    ['https://wa.me:8443/1', 'https://wa.me/+1', 'http://wa.me/1', 'https://wa.me.evil.example/1', 'https://u@wa.me/1'],
  ],
  [
    'a bot call',
    isTelegramApiUrl,
    [`${BOT}/sendMessage`],
    [
      `${BOT}/getMe?x=1`,
      `${BOT}/getMe#x`,
      `${BOT}/send2`,
      `${BOT}/../getMe`,
      'https://api.telegram.org/bot1:short/getMe',
    ],
  ],
])('tells which addresses %s may have', (_use, isAllowed, allowed, refused) => {
  // The filter keeps the order, so one comparison shows both a wrongly refused and a wrongly
  // accepted address.
  expect([...allowed, ...refused].filter((url) => isAllowed(url))).toEqual(allowed);
});
