/*
 * Drives the kitchen's sockets through real connections on two listeners, "server" and "kds", from
 * signing in to being closed. Each test opens screens, changes something through HTTP, SQL or an
 * event, and compares the frames and close codes that come back. Two kinds of time are steered
 * apart: the shop's clock is advanced, while heartbeat ticks and five-second deadlines are caught
 * by replaced timers and fired by hand. Both listeners share the one `clients` set, so a test that
 * counts it or picks from it by position first waits until it is empty.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { broadcastOrderUpdate } from '../../src/api/kitchen-socket/broadcast.ts';
import { clients } from '../../src/api/kitchen-socket/clients.ts';
import { kitchenListener } from '../../src/api/listeners/kitchen.ts';
import { getDatabase } from '../../src/db/connection.ts';
import { withDatabaseMaintenanceLock } from '../../src/db/maintenance/admission.ts';
import { sql } from '../../src/db/sql.ts';
import { log } from '../../src/platform/log.ts';
import { getKdsPort } from '../../src/platform/ports.ts';
import { emit } from '../../src/shop/events.ts';
import { LiveBoard } from '../../src/shop/kitchen/boards.ts';
import { requireKitchenViewer } from '../../src/shop/kitchen/scope.ts';
import { loadStationDisplay } from '../../src/shop/kitchen/station-views.ts';
import { clock } from '../support/clock.ts';
import { connectScreen, KitchenScreen, openScreen } from '../support/kitchen-screen.ts';
import { billOrder, payBill } from '../support/sale.ts';
import { corruptRouting, dishesOf, storeOrders, useKitchen, voidLine } from './kitchen.ts';

// Sockets need real timers, so the register's own are caught as they are set, and fired by hand.
const heartbeats: (() => void)[] = [];
/**
 * Keyed by the timer's handle, which a client keeps as `authTimeout`, so a test can find the
 * deadline of one particular connection.
 */
const deadlines = new Map<unknown, () => void>();
/**
 * Taken before the globals are replaced; the stubs below would otherwise call themselves without
 * end.
 */
const { setInterval: realInterval, setTimeout: realTimeout } = globalThis;
/**
 * About 12.4 days in milliseconds. It stays below 2 ** 31, past which Node would cut the delay
 * down to 1 ms and fire at once.
 */
const NEVER = 2 ** 30;
// `push` returns the new length, which is truthy, so the one condition both records the callback
// and selects `NEVER`. The callback's function name is part of the match: were `tick` renamed, the
// real interval would run and `heartbeat()` would do nothing.
vi.stubGlobal('setInterval', (work: () => void, ms: number) =>
  realInterval(work, ms === 30_000 && work.name === 'tick' && heartbeats.push(work) ? NEVER : ms),
);
// The real handle is returned, so `clearTimeout` still works on it. Timeouts of other lengths pass
// through with their own delay.
vi.stubGlobal('setTimeout', (work: () => void, ms: number, ...values: []) => {
  const timer = realTimeout(work, ms === 5000 ? NEVER : ms, ...values);
  if (ms === 5000) deadlines.set(timer, work);
  return timer;
});
const heartbeat = () => {
  for (const tick of heartbeats) tick();
};

const { shop, kitchen } = useKitchen();

/**
 * Stores nothing, so the boards sent because of it show the same dishes as before. The broadcast
 * test relies on that.
 */
const announceChange = () => emit('orderChanged', { orderId: 1 });

async function expectRefusal(screen: KitchenScreen, reason: string) {
  // The frame is read first, so this also proves that nothing else was sent ahead of the refusal.
  // The reason then has to be repeated in the close, under 1008, the code for a policy violation.
  expect(await screen.next()).toEqual({ type: 'auth_error', message: reason });
  expect(await screen.closed).toEqual({ code: 1008, reason });
}

describe('signing in', () => {
  it('names the viewer, and then answers pings, ignores garbage and refuses unknown messages', async () => {
    const screen = await openScreen(shop, kitchen.barista, 'server');
    const { id } = kitchen.barista;
    expect(screen.user).toEqual({ id, name: 'barista', role: 'chef', categoryIds: [], stationIds: [kitchen.bar.id] });
    // Three bad frames bring one error in all and leave the screen open, whereas a stranger is
    // closed for a frame such as '{}'.
    for (const frame of ['{', 'null', '7']) screen.socket.send(frame);
    expect(await screen.received()).toEqual([{ type: 'error', message: 'Unknown message type' }]);
  });

  it('closes a screen that has no right to the kitchen', async () => {
    const [stale, inactive] = [await shop.as('manager'), await shop.as('chef', 'former')];
    // The tokens are fetched while their accounts are still in order. The updates below then spoil
    // the accounts, so it is the state at sign-in that decides and not the state when the token
    // was issued.
    const cases = [
      [undefined, 'Invalid or revoked token'],
      ['forged', 'Invalid token'],
      [await stale.token(), 'Invalid or revoked token'],
      [await inactive.token(), 'User not found'],
      [await (await shop.as('cashier')).token(), 'Only kitchen staff can access KDS'],
      [await kitchen.cook.token(), 'No active kitchen station is assigned to this user'],
    ] as const;
    sql("UPDATE users SET tokens_valid_after = '2026-03-10 12:00:01' WHERE id = ?").run(stale.id);
    sql('UPDATE users SET is_active = 0 WHERE id = ?').run(inactive.id);
    // An empty list leaves the cook without a station. He must then be refused, not shown the
    // whole kitchen.
    await shop.owner.put(`/api/kitchen-stations/${kitchen.grill.id}/users`, { user_ids: [] }).ok();

    for (const [token, reason] of cases) {
      // A refusal ends the connection, so every case needs a new one.
      const screen = await connectScreen(shop);
      screen.send({ type: 'auth', token });
      await expectRefusal(screen, reason);
    }
  });

  it('must come first, and within five seconds; until then a screen is told nothing', async () => {
    const eager = await connectScreen(shop);
    eager.send({ type: 'ping' });
    await expectRefusal(eager, 'Authentication required');

    const silent = await connectScreen(shop);
    // A Set keeps insertion order, so the last client is the silent one just connected.
    const deadline = deadlines.get([...clients].at(-1)?.authTimeout);
    // Ordered while the stranger is still waiting. Had the broadcast reached it, the first frame
    // read below would be a board and not the refusal.
    await kitchen.orderMixed();
    deadline?.();
    await expectRefusal(silent, 'Authentication required');
  });

  it('is open to 25 strangers and 100 screens, on both listeners together', async () => {
    const either = (n: number) => (n % 2 ? 'kds' : 'server');
    // Connections left by earlier tests may still be closing, and they would count towards the
    // limits.
    await vi.waitFor(() => expect(clients.size).toBe(0));
    const strangers: KitchenScreen[] = [];
    const comeAgain = async (times: number) => {
      for (let n = 0; n < times; n++) {
        const stranger = new KitchenScreen(shop, either(n));
        // Waits for the listener's first answer before the next stranger comes, so that they
        // arrive in a known order.
        await stranger.next();
        strangers.push(stranger);
      }
    };
    await comeAgain(25);
    // Set up after the first 25, so it covers just the strangers beyond the limit: a crowd at the
    // door must not fill the log.
    const logged = vi.spyOn(log, 'info');
    await comeAgain(30);
    expect(logged).not.toHaveBeenCalled();
    // All were one device's, and not every system has a second loopback address.
    for (const client of clients) Object.assign(client, { address: '192.168.1.20' });
    // Drawn from all, this lot would be the new screen's.
    const lot = vi.spyOn(Math, 'random').mockReturnValue(0.99);
    // Comes from another address than the 25 now waiting. A lot of 0.99 among 26 would fall on
    // index 25, the newcomer itself, so its getting in shows that the crowded address has to give
    // way.
    const screen = await connectScreen(shop);
    lot.mockRestore();

    const answers = [];
    // Those turned away meanwhile yield no frame, hence the `?.`. Of the 56 that came, 31 had to
    // go: 30 for the second crowd and one for `screen`.
    for (const admitted of [screen, ...strangers]) {
      admitted.send({ type: 'auth', token: await kitchen.chef.token() });
      answers.push((await admitted.next())?.type);
    }
    // Counts `screen` and 24 strangers. Were the oldest always dropped, the 31 lost would be
    // exactly answers 1 to 31, the slice checked next.
    expect([answers[0], answers.filter((type) => type === 'auth_success').length]).toEqual(['auth_success', 25]);
    // Were it always the oldest that gives way, a crowd of slow screens would never get in.
    expect(answers.slice(1, 32)).toContain('auth_success');
    // Signing in frees the stranger's place, so 75 more can follow one by one until 100 screens
    // are live.
    for (let n = 25; n < 100; n++) await openScreen(shop, kitchen.chef, either(n));
    const refused = new KitchenScreen(shop);
    // No frame comes before the close, so `next` gives undefined.
    expect(await refused.next()).toBeUndefined();
    expect(await refused.closed).toEqual({ code: 1013, reason: 'KDS connection capacity reached' });
  });
});

describe('a stranger', () => {
  it.each(['kds', 'server'] as const)('is read no further than 64 KiB a message on %s', async (listener) => {
    const [within, beyond] = [await connectScreen(shop, listener), await connectScreen(shop, listener)];
    // 65,536 bytes are still read, and the message is then refused for not signing in (1008). One
    // byte more is refused for its size (1009).
    within.socket.send('{}'.padEnd(65_536));
    beyond.socket.send('{}'.padEnd(65_537));
    expect([(await within.closed).code, (await beyond.closed).code]).toEqual([1008, 1009]);
  });

  it('gets one line in the log for any amount of garbage, and none once turned away', async () => {
    const logged = vi.spyOn(log, 'error');
    onTestFinished(() => logged.mockRestore());
    const [noisy, refused] = [await connectScreen(shop), await connectScreen(shop)];
    // The three broken frames share one log line, and '{}' then ends the connection because it is
    // no sign-in.
    for (const frame of ['{', '{', '{', '{}']) noisy.socket.send(frame);
    // Here '{}' comes first, so the broken and the oversized frame arrive after the refusal and
    // must leave no trace in the log.
    for (const frame of ['{}', '{', 'x'.repeat(70_000)]) refused.socket.send(frame);
    await Promise.all([noisy.closed, refused.closed]);
    expect(logged.mock.calls).toEqual([['[KDS] Message parse error:', 'the frame holds no JSON message']]);
  });
});

describe('a broadcast', () => {
  it('reaches each screen once, from one board for each scope', async () => {
    const { barista, cook } = kitchen;
    const screens = [
      await openScreen(shop, barista, 'kds'),
      await openScreen(shop, barista, 'server'),
      await openScreen(shop, cook, 'server'),
      await openScreen(shop, shop.owner, 'kds'),
    ];
    // Flattens boards and orders into plain dish names, so a screen that got two boards would list
    // its dishes twice.
    const dishes = () => Promise.all(screens.map(async (screen) => (await screen.received()).map(dishesOf).flat(2)));
    const shares = [['Coffee'], ['Coffee'], ['Sandwich'], ['Coffee', 'Sandwich']];
    await kitchen.orderMixed();
    expect(await dishes()).toEqual(shares);

    const builds = vi.spyOn(LiveBoard.prototype, 'seenBy');
    onTestFinished(() => builds.mockRestore());
    // Two changes in the same turn must merge into one board for a screen.
    announceChange();
    announceChange();
    expect(await dishes()).toEqual(shares);
    // Four screens but three scopes: the barista's two screens share one board, though they hang
    // on different listeners.
    expect(builds).toHaveBeenCalledTimes(3);
  });

  it('takes the same statements for 5 orders as for 300, and none of them walks the history', async () => {
    const screen = await openScreen(shop, shop.owner);
    // Prepared statements share this prototype, so spying here also catches those that were
    // prepared and cached long before.
    const statement = Object.getPrototypeOf(getDatabase().prepare('SELECT 1'));
    // The work is synchronous, so no statement of a timer or of another listener can fall among its own.
    const statementsOf = (work: () => unknown) => {
      const spies = [vi.spyOn(statement, 'all'), vi.spyOn(statement, 'get')];
      try {
        work();
        // Must be read before `finally` restores the spies. The list holds the `all` calls first
        // and then the `get` calls, not the order in which they ran, which is enough to compare
        // two runs.
        return spies
          .flatMap(({ mock }) => mock.calls.map((values, n) => ({ on: mock.contexts[n], values })))
          .map(({ on, values }) => ({ text: String(Reflect.get(Object(on), 'source')), values }));
      } finally {
        for (const spy of spies) spy.mockRestore();
      }
    };
    const broadcast = async (pending: number) => {
      // The first one fills whatever caches have lapsed.
      broadcastOrderUpdate();
      const statements = statementsOf(broadcastOrderUpdate);
      // Two boards are expected, one for the warming call and one for the measured call.
      expect((await screen.received()).map(({ counts }) => counts)).toEqual([{ pending }, { pending }]);
      return statements;
    };

    storeOrders(5, kitchen.menu.tea);
    const few = await broadcast(5);
    storeOrders(295, kitchen.menu.tea);
    expect((await broadcast(300)).map(({ text }) => text)).toEqual(few.map(({ text }) => text));

    const display = statementsOf(() => loadStationDisplay(requireKitchenViewer(shop.owner.id), kitchen.bar.id));
    // The plans are asked for with the values the statements really ran with, and cover the
    // broadcast as well as the station display.
    const steps = [...few, ...display]
      .filter(({ text }) => text.includes('order'))
      .flatMap(({ text, values }) =>
        getDatabase()
          .prepare<unknown[], { detail: string }>(`EXPLAIN QUERY PLAN ${text}`)
          .all(...values),
      )
      .map(({ detail }) => detail);
    // Guards the next check, which would pass on an empty list of steps.
    expect(steps.some((step) => step.includes('idx_order_items_active_kds'))).toBe(true);
    // A full scan is let through only where it runs over the index of active lines; a step that
    // mentions "release" anywhere is refused.
    expect(steps.filter((step) => /^SCAN (order|line|active|settled)(?!.*active_kds)|release/.test(step))).toEqual([]);
  });

  it('passes over a board that cannot be built, and closes a screen that has stalled', async () => {
    await vi.waitFor(() => expect(clients.size).toBe(0));
    const [stalled, broken, sound] = [
      await openScreen(shop, kitchen.cook),
      await openScreen(shop, kitchen.barista),
      await openScreen(shop, kitchen.cook),
    ];
    // The set was empty before, so its first client is the stalled screen.
    const [first] = clients;
    // An own property hides the getter of the socket, which makes it look clogged without a slow
    // network.
    Object.defineProperty(first?.socket, 'bufferedAmount', { value: 1_000_001 });
    corruptRouting(kitchen.bar);
    await kitchen.orderMixed();

    expect(await stalled.closed).toEqual({ code: 1013, reason: 'KDS client is too slow' });
    // The sound screen was opened last, so neither trouble before it may stop the broadcast. The
    // broken one gets no board but stays open until the heartbeat.
    expect([await broken.received(), (await sound.received()).length]).toEqual([[], 1]);
    heartbeat();
    await expectRefusal(broken, 'Could not refresh KDS permissions');
  });
});

describe('the heartbeat', () => {
  /** The second exchange makes sure that the ping's answer has arrived. */
  async function boardsAfterTick(screen: KitchenScreen) {
    heartbeat();
    return [...(await screen.received()), ...(await screen.received())].map(dishesOf);
  }

  it('sends a board only when a voided line has aged off or the scope has changed', async () => {
    const order = await kitchen.orderMixed();
    const screen = await openScreen(shop, kitchen.barista);
    voidLine(order.items[0]);
    // At 14 minutes the voided line still belongs on the board; at 15 it is gone.
    clock.advance({ minutes: 14 });
    expect(await boardsAfterTick(screen)).toEqual([]);
    clock.advance({ minutes: 1 });
    // `[[]]` is one board without orders, while `[]` is no board at all.
    expect(await boardsAfterTick(screen)).toEqual([[]]);
    expect(await boardsAfterTick(screen)).toEqual([]);

    await shop.owner.put(`/api/kitchen-stations/${kitchen.bar.id}`, { category_ids: [kitchen.menu.food.id] }).ok();
    expect(await boardsAfterTick(screen)).toEqual([[['Sandwich']]]);
    expect(await boardsAfterTick(screen)).toEqual([]);
  });

  it('takes a paid order that nobody marked as served off the board when its day ends', async () => {
    await kitchen.orderMixed();
    clock.advance({ hours: 1 });
    await payBill(shop.owner, await billOrder(shop.owner, await kitchen.orderMixed()));
    clock.advance({ hours: 20 });
    // Opened this late because a session ends after 24 hours, and the screen has to outlive the
    // four hours that follow.
    const screen = await openScreen(shop, shop.owner);
    clock.advance({ hours: 4 });
    // Exactly 24 hours after the payment both orders still stand. One second later the paid one
    // goes, while the unpaid one stays although it is an hour older.
    expect([screen.firstBoard.orders.length, await boardsAfterTick(screen)]).toEqual([2, []]);
    clock.advance({ seconds: 1 });
    expect(await boardsAfterTick(screen)).toEqual([[['Coffee', 'Sandwich']]]);
    expect(await boardsAfterTick(screen)).toEqual([]);
  });

  it('drops a screen that leaves a ping unanswered', async () => {
    const screen = await openScreen(shop, kitchen.chef, 'kds', { autoPong: false });
    // The first tick sends a ping and leaves the screen open. The second finds it unanswered and
    // cuts the connection without a closing handshake, which the client sees as 1006.
    await boardsAfterTick(screen);
    expect(screen.socket.readyState).toBe(screen.socket.OPEN);
    heartbeat();
    expect((await screen.closed).code).toBe(1006);
  });
});

describe('a live screen is closed', () => {
  const ENDED = 'Session expired or revoked';
  const endings: [string, () => unknown, string][] = [
    ['sign-out', () => shop.on('kds', kitchen.chef).post('/api/auth/logout').ok(), ENDED],
    ['deactivation', () => sql('UPDATE users SET is_active = 0 WHERE id = ?').run(kitchen.chef.id), ENDED],
    ['expiry', () => clock.advance({ hours: 24 }), ENDED],
    ['switching off', () => shop.set({ kds_enabled: 'false' }), 'KDS is disabled'],
  ];

  it.each(endings)('after %s, by its next change, broadcast or heartbeat', async (name, end, reason) => {
    const acting = await openScreen(shop, kitchen.chef);
    const idle = await openScreen(shop, kitchen.chef, 'server');
    await end();
    // The reason expected is the session's and not one about the item, so the session has to be
    // checked before the change is looked at.
    acting.send({ type: 'status_update', order_item_id: 1, status: 'ready' });
    await expectRefusal(acting, reason);
    // The idle screen sends nothing itself, so the ending must be noticed for it: by the heartbeat
    // after expiry, by a broadcast in the other cases.
    (name === 'expiry' ? heartbeat : announceChange)();
    await expectRefusal(idle, reason);
  });

  it('when database maintenance begins', async () => {
    const screen = await openScreen(shop, kitchen.chef);
    // The work under the lock is the wait itself, so the screen must be closed while maintenance
    // is running, not after it.
    await withDatabaseMaintenanceLock(() => expectRefusal(screen, 'Database maintenance in progress'));
  });

  it('when its listener stops, even if it sleeps and never answers the close', async () => {
    const asleep = await openScreen(shop, kitchen.chef, 'kds');
    // A paused socket reads nothing, so the close frame gets no answer, and stopping must still
    // come to an end.
    asleep.socket.pause();
    try {
      await expect(kitchenListener.stop()).resolves.toBeUndefined();
    } finally {
      // Reading again lets the close code come through. The listener may return on another port,
      // which the shop must learn for the tests that follow.
      asleep.socket.resume();
      await kitchenListener.start();
      shop.ports.kds = getKdsPort();
    }
    expect((await asleep.closed).code).toBe(1001);
  });

  it('when its listener stops, which leaves the other one its screens', async () => {
    const [own, other] = [await openScreen(shop, kitchen.chef, 'kds'), await openScreen(shop, kitchen.chef, 'server')];
    await kitchenListener.stop();
    expect(await own.closed).toEqual({ code: 1001, reason: 'Server shutting down' });
    await kitchenListener.start();
    shop.ports.kds = getKdsPort();
    announceChange();
    // The restart must not have set a second heartbeat; one serves both listeners for the whole
    // file.
    expect([(await other.received()).length, heartbeats.length]).toEqual([1, 1]);
  });
});
