/*
 * Checks when `emit` reaches its listeners: after the outermost commit, and not for work that was
 * undone. The listeners are registered once on an in-memory database and shared by the tests, with
 * `heard` as their record, emptied before each.
 */
import { afterAll, beforeEach, expect, it } from 'vitest';
import { adoptConnection, closeDatabase, getDatabase, withTxn } from '../../src/db/connection.ts';
import { openSqlite } from '../../src/platform/sqlite.ts';
import { emit, on } from '../../src/shop/events.ts';

let heard: { sessionId: number; inTransaction: boolean }[];

adoptConnection(openSqlite(':memory:'));
// This listener throws and the next one rejects; both are registered before the recorder, so a
// failure that stopped the rest would leave `heard` empty.
on('shiftClosed', () => {
  throw new Error('a broken listener');
});
on('shiftClosed', () => Promise.reject(new Error('a broken link')));
on('shiftClosed', ({ sessionId }) => heard.push({ sessionId, inTransaction: getDatabase().inTransaction }));

beforeEach(() => {
  heard = [];
});
afterAll(closeDatabase);

function announceAndFail(sessionId: number) {
  return () =>
    withTxn(() => {
      emit('shiftClosed', { sessionId, closureId: 1 });
      throw new Error('refused');
    });
}

it('announces after the outermost commit, past listeners that fail, and without what a savepoint undid', () => {
  withTxn(() => {
    withTxn(() => emit('shiftClosed', { sessionId: 1, closureId: 1 }));
    // Only the inner transaction is undone, and with it event 2; the outer one goes on and later
    // releases 1 and 3 in order.
    expect(announceAndFail(2)).toThrow('refused');
    emit('shiftClosed', { sessionId: 3, closureId: 1 });
    expect(heard).toEqual([]);
  });
  expect(heard).toEqual([
    { sessionId: 1, inTransaction: false },
    { sessionId: 3, inTransaction: false },
  ]);
});

it('never announces what was rolled back', () => {
  expect(announceAndFail(1)).toThrow('refused');
  // A later commit would bring out an event left over from the rolled-back transaction.
  withTxn(() => {});
  expect(heard).toEqual([]);
});

it('refuses a transaction that waits', () => {
  expect(() => withTxn(async () => {})).toThrow('A transaction cannot wait for a promise');
});
