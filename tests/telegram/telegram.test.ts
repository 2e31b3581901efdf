import { readFileSync, writeFileSync } from 'node:fs';
import { getDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { getDatabase } from '../../src/db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import type { TelegramOutboxRow } from '../../src/db/rows/outboxes.ts';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { sql } from '../../src/db/sql.ts';
import { pickGroupWithLinkCode } from '../../src/links/telegram/link-command.ts';
import { splitTelegramText } from '../../src/links/telegram/message-parts.ts';
import { notifyShiftClosed } from '../../src/links/telegram/notices.ts';
import { enqueueTelegramMessage } from '../../src/links/telegram/outbox.ts';
import { telegramSender } from '../../src/links/telegram/sender.ts';
import { host } from '../../src/platform/host.ts';
import { log } from '../../src/platform/log.ts';
import { clock } from '../support/clock.ts';
import { wipeDatabase } from '../support/replacements.ts';
import { line, sell } from '../support/sale.ts';
import { closeShift, openShift } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { addStockedProduct, movePool } from '../support/stock.ts';
import { restartWithoutTick, runByHand, startBotApi, TOKEN } from './bot-api.ts';

const shop = useShop();
const API = '/api/telegram';

const status = () => shop.owner.get(`${API}/status`).ok();
const outbox = () => sql<TelegramOutboxRow>('SELECT * FROM telegram_outbox ORDER BY id').all();
const queue = (payload: string) => enqueueTelegramMessage({ kind: 'shift_close', payload, dedupeKey: payload });
const posted = (update_id: number, id: number, message: object, type = 'group') => ({
  update_id,
  message: { chat: { id, type, title: `Group ${id}` }, ...message },
});

async function bindGroup() {
  const bot = await startBotApi();
  const { link_code } = await shop.owner.put(`${API}/token`, { token: ` ${TOKEN}\n` }).ok();
  bot.updates = [posted(1, -42, { text: `/link ${link_code}` })];
  await shop.owner.post(`${API}/bind-group`).ok();
  return bot;
}

const enable = (enabled = true) => shop.owner.put(`${API}/settings`, { enabled }).ok();

async function sendingByHand() {
  await runByHand(telegramSender);
  const bot = await bindGroup();
  await enable();
  return bot;
}

describe('setting up', () => {
  it('binds by a code that works once, tests, and keeps the binding only for the same token', async () => {
    const { link_code } = await status();
    const bot = await bindGroup();
    const bound = await status();
    expect(bound).toMatchObject({
      enabled: false,
      chat_id: '-42',
      chat_title: 'Group -42',
      bot_username: 'corner_bot',
    });
    expect(bound.link_code).not.toBe(link_code);
    expect((await shop.owner.post(`${API}/bind-group`)).body.code).toBe('group_not_found');

    expect(await shop.owner.post(`${API}/test`).ok()).toEqual({ ok: true });
    const text = 'Pellic test message: this group will receive stock alerts.';
    expect(bot.messages).toEqual([{ chat_id: '-42', text, disable_web_page_preview: true }]);

    await enable();
    expect(await shop.owner.put(`${API}/token`, { token: TOKEN }).ok()).toMatchObject({
      enabled: true,
      chat_id: '-42',
    });
    const changed = await shop.owner.put(`${API}/token`, { token: `${TOKEN}x` }).ok();
    expect(changed).toMatchObject({ enabled: false, chat_id: null, link_code: bound.link_code });
    expect(await shop.owner.post(`${API}/bind-group`)).toMatchObject({ status: 400, body: { code: 'token_rejected' } });
    expect((await shop.owner.delete(`${API}/token`).ok()).token_state).toBe('missing');
  });

  it('keeps no backup waiting for Telegram', async () => {
    const bot = await bindGroup();
    for (const [path, status] of Object.entries({ 'bind-group': 404, test: 200 })) {
      const arrival = bot.hold();
      const reply = shop.owner.post(`${API}/${path}`);
      const answer = await arrival;
      await withDatabaseMaintenanceLock(() => {});
      answer();
      expect((await reply).status).toBe(status);
    }
  });

  it('refuses each step that comes too early or in the wrong shape', async () => {
    const codeOf = async (path: string, body: object) => {
      const reply = await shop.owner.put(API + path, body);
      return `${reply.status} ${reply.body.code}`;
    };
    expect((await (await shop.as('cashier')).get(`${API}/status`)).body.permission).toBe('telegram.manage');
    expect(await codeOf('/token', { token: `1:${'a'.repeat(19)}` })).toBe('400 token_invalid');
    expect(await codeOf('/settings', { enabled: 'true' })).toBe('400 invalid_setting');
    expect(await codeOf('/settings', { enabled: true })).toBe('409 token_missing');

    host().secureStorage.getSelectedStorageBackend = () => 'basic_text';
    expect(await codeOf('/token', { token: TOKEN })).toBe('503 encryption_unavailable');
    delete host().secureStorage.getSelectedStorageBackend;

    await shop.owner.put(`${API}/token`, { token: TOKEN }).ok();
    expect(await codeOf('/settings', { enabled: true, low_stock_alerts: false })).toBe('409 chat_missing');
    writeFileSync(join(shop.dataDir, 'telegram-bot-token.enc'), 'from another machine');
    expect(await codeOf('/settings', { enabled: true })).toBe('409 token_unreadable');
    expect(await status()).toMatchObject({ enabled: false, low_stock_alerts: true, token_state: 'unreadable' });
  });

  it('lets the token into no answer, log line, row or file', async () => {
    const bot = await sendingByHand();
    const warnings = vi.spyOn(log, 'warn');
    onTestFinished(() => warnings.mockRestore());
    const refusal = { status: 400, description: `bad /bot${TOKEN}/x or ${TOKEN}` };
    bot.script.push(refusal, refusal);
    const error = 'bad /bot<redacted>/x or <redacted>';
    expect(await shop.owner.post(`${API}/test`)).toMatchObject({
      status: 502,
      body: { error, code: 'telegram_error' },
    });
    queue('hello');
    await telegramSender.runOnce();
    expect((await status()).last_error).toBe(error);
    expect(warnings).toHaveBeenCalledWith(`[Telegram] Delivery of message 1 failed (attempt 1/10): ${error}`);
    expect(getDatabase().serialize().includes(TOKEN)).toBe(false);
    expect(readFileSync(join(shop.dataDir, 'telegram-bot-token.enc')).includes(TOKEN)).toBe(false);
  });

  it.each([
    [[posted(1, -1, { text: ' /link@corner_bot  123456 ' })], { id: '-1', title: 'Group -1' }],
    [[posted(1, -1, { text: '/link 1234567' }), posted(2, -1, { text: 'a /link 123456' })], null],
    [[posted(1, 7, { text: '/link 123456' }, 'private')], null],
    [
      [posted(9, -2, { text: '/link 123456' }), posted(3, -1, { text: '/link 123456' })],
      { id: '-2', title: 'Group -2' },
    ],
    [
      [posted(1, -1, { text: '/link 123456' }), posted(2, -1, { migrate_to_chat_id: -1001 }), null],
      { id: '-1001', title: 'Group -1' },
    ],
  ])('picks the group of case %#', (updates, group) => expect(pickGroupWithLinkCode(updates, '123456')).toEqual(group));
});

describe('notices', () => {
  const stocked = (name: string, stock: number) =>
    addStockedProduct(shop.owner, name, stock, { price: 3, low_stock_threshold: 2 });

  it('sends an alert after the sale and one restock list for the shift, unprompted', async () => {
    await stocked('Low before', 1);
    const bun = await stocked('Bun', 3);
    const bot = await bindGroup();
    await enable();
    const shift = await openShift(shop.owner);
    await sell(shop.owner, [line(bun)]);
    await vi.waitFor(() => expect(outbox()).toMatchObject([{ status: 'sent' }]), 10_000);
    expect(bot.texts()[0]?.split('\n')).toEqual([
      '⚠️ Running low: Bun',
      expect.stringMatching(/^In stock 2 \S+ \(min 2\)$/),
      expect.stringMatching(/^Buy \d+ \S+ — /),
      'No supplier',
      expect.stringMatching(/^3\/10\/26, 8:00\sAM$/),
    ]);

    await closeShift(shop.owner);
    await vi.waitFor(() => expect(outbox()[1]?.status).toBe('sent'), 10_000);
    expect(bot.texts()[1]).toMatch(/^Shift closed\n\n.*Low before.*Bun/s);
    notifyShiftClosed(shift.id);
    await nextTurn();
    expect(outbox()).toHaveLength(2);
  });

  it('alerts once a fall, and drops what is old news by its turn', async () => {
    const bun = await stocked('Bun', 3);
    const bot = await sendingByHand();
    const move = async (delta: number) => {
      clock.advance({ minutes: 1 });
      movePool(shop.owner, bun.id, delta);
      await telegramSender.runOnce();
      return bot.messages.length;
    };
    expect([await move(-1), await move(-1), await move(5), await move(-5)]).toEqual([1, 1, 1, 2]);

    await move(5);
    bot.script.push({ status: 500 });
    await move(-5);
    expect((await status()).pending_count).toBe(1);
    expect(await move(5)).toBe(2);
    expect(outbox()).toHaveLength(2);

    queue('left over');
    await enable(false);
    expect(queue('while off')).toBeNull();
    expect((await enable()).pending_count).toBe(0);
  });

  it('stays off, and discards nothing, when what is low already cannot be noted', async () => {
    await stocked('Low before', 1);
    await sendingByHand();
    queue('left over');
    await enable(false);
    getDatabase().exec(`CREATE TEMP TRIGGER disk_full BEFORE INSERT ON telegram_low_stock_alerts
      BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    expect((await shop.owner.put(`${API}/settings`, { enabled: true })).status).toBe(500);
    expect(await status()).toMatchObject({ enabled: false, pending_count: 1 });
  });
});

describe('delivery', () => {
  it('repeats no part across a 429, a restart, a failure and a group upgrade', async () => {
    const bot = await sendingByHand();
    const parts = ['a', 'b', 'c'].map((letter) => letter.repeat(3000));
    queue(parts.join('\n'));
    queue('next');

    bot.script.push('ok', { status: 429, parameters: { retry_after: 7 } });
    await telegramSender.runOnce();
    expect(outbox()).toMatchObject([
      { parts_sent: 1, attempts: 1, next_attempt_at: '2026-03-10 12:00:07' },
      { status: 'pending', attempts: 0 },
    ]);

    clock.advance({ seconds: 7 });
    bot.script.push('ok', 'hang');
    void telegramSender.runOnce();
    await vi.waitUntil(() => bot.script.length === 0, 10_000);
    await restartWithoutTick(telegramSender);
    expect(outbox()[0]).toMatchObject({ parts_sent: 2, attempts: 1 });

    bot.script.push({ status: 400, parameters: { migrate_to_chat_id: -10042 } });
    await telegramSender.runOnce();
    await telegramSender.runOnce();
    expect(bot.messages.map(({ chat_id, text }) => [chat_id, text])).toEqual([
      ['-42', parts[0]],
      ['-42', parts[1]],
      ['-10042', 'next'],
      ['-10042', parts[2]],
    ]);
    expect(outbox()[0]).toMatchObject({ status: 'sent', attempts: 2, last_error: null });
  });

  it('backs off to an hour, gives up only on a definitive tenth refusal, and can be told to retry', async () => {
    const bot = await sendingByHand();
    queue('hello');
    const waits = [];
    for (const code of [400, 400, 400, 400, 400, 400, 400, 400, 400, 500, 429, 403]) {
      expect(outbox()[0]?.status).toBe('pending');
      bot.script.push({ status: code });
      await telegramSender.runOnce();
      const due = Date.parse(`${outbox()[0]?.next_attempt_at}Z`);
      waits.push((due - Date.now()) / 60_000);
      clock.set(due);
    }
    expect(waits.slice(0, 9)).toEqual([0.5, 1, 2, 4, 8, 16, 32, 60, 60]);
    expect(await status()).toMatchObject({ failed_count: 1, last_error: 'Telegram responded with HTTP 403' });
    expect(await shop.owner.post(`${API}/retry`).ok()).toMatchObject({ requeued: 1, status: { pending_count: 1 } });
    await telegramSender.runOnce();
    expect(bot.texts()).toEqual(['hello']);
  });

  it('logs an outage once, however many messages wait, and its end', async () => {
    const bot = await sendingByHand();
    const lines: string[] = [];
    for (const level of ['info', 'warn'] as const) {
      const spy = vi.spyOn(log, level).mockImplementation((line) => void lines.push(line));
      onTestFinished(() => spy.mockRestore());
    }
    queue('one');
    queue('two');
    for (let hour = 0; hour < 3; hour++) {
      bot.script.push({ status: 502 }, { status: 502 });
      await telegramSender.runOnce();
      clock.advance({ hours: 1 });
    }
    await telegramSender.runOnce();
    expect(bot.texts()).toEqual(['one', 'two']);
    expect(lines).toEqual([
      '[Telegram] Delivery of message 1 failed (attempt 1/10): Telegram responded with HTTP 502',
      '[Telegram] Messages are delivered again',
    ]);
  });

  it('waits for an hour when it is told to wait for a day', async () => {
    const bot = await sendingByHand();
    queue('hello');
    bot.script.push({ status: 429, parameters: { retry_after: 100_000 } });
    const sent = [];
    for (const minutes of [0, 59, 1]) {
      clock.advance({ minutes });
      await telegramSender.runOnce();
      sent.push(bot.texts().length);
    }
    expect(sent).toEqual([0, 0, 1]);
  });

  it('does not wait for an hour in which a try failed while the clock ran ahead', async () => {
    const bot = await sendingByHand();
    clock.advance({ hours: 12 });
    queue('hello');
    bot.script.push({ status: 502 });
    await telegramSender.runOnce();
    clock.advance({ hours: -12 });
    await telegramSender.runOnce();
    expect(bot.texts()).toEqual(['hello']);
  });

  it('gives a distant host 2.5 seconds to connect before it tries another address', () => {
    expect(getDefaultAutoSelectFamilyAttemptTimeout()).toBe(2500);
  });

  it('leaves a run that falls into a maintenance to the next one', async () => {
    const bot = await sendingByHand();
    queue('hello');
    await withDatabaseMaintenanceLock(() => telegramSender.runOnce());
    expect(bot.texts()).toEqual([]);
    await telegramSender.runOnce();
    expect(bot.texts()).toEqual(['hello']);
  });

  it('ends a run when the database is replaced, and marks no message of the new one as sent', async () => {
    const bot = await sendingByHand();
    queue('old');
    const answer = bot.hold();
    const run = telegramSender.runOnce();
    const release = await answer;
    await wipeDatabase();
    upsertSettings({ telegram_enabled: true, telegram_chat_id: '-7' });
    queue('new');
    release();
    await run;
    expect(outbox()).toMatchObject([{ id: 1, payload: 'new', status: 'pending', attempts: 0 }]);
  });

  it('is cut off by offline mode without an attempt, and stays quiet', async () => {
    const bot = await sendingByHand();
    queue('hello');
    bot.script.push('hang');
    const run = telegramSender.runOnce();
    await vi.waitUntil(() => bot.script.length === 0, 10_000);
    await shop.owner.put('/api/settings/offline-mode', { offline_mode: true }).ok();
    await run;
    const calls = bot.requests.length;
    await telegramSender.runOnce();
    expect(await shop.owner.post(`${API}/test`)).toMatchObject({ status: 409, body: { code: 'offline_mode' } });
    expect(bot.requests).toHaveLength(calls);
    expect(outbox()).toMatchObject([{ status: 'pending', attempts: 0 }]);
  });

  it.each([
    ['', ['']],
    ['abcd', ['abcd']],
    ['x\nabcde\ny', ['x', 'abcd', 'e\ny']],
    ['\nabc\ndef', ['abc', 'def']],
    ['abc😀d', ['abc', '😀d']],
    ['ab😀d', ['ab😀', 'd']],
  ])('splits %j at four units', (text, parts) => expect(splitTelegramText(text, 4)).toEqual(parts));
});
