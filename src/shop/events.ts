import { afterCommit } from '../db/connection.ts';
import { log } from '../platform/log.ts';

/** What the shop announces. Screens, printers and links subscribe in `app/`; the shop never knows who listens. */
export interface ShopEvents {
  /** An order, its lines or its bills changed. */
  orderChanged: {
    orderId: number;
    /** Whether kitchen screens show what changed. */
    kitchenVisible: boolean;
    /** The change's name in the order feed, such as "order.created"; absent for changes that the feed omits. */
    change?: string;
  };
  /** A bill was paid in full. */
  billPaid: { billId: number; orderId: number };
  /** A scheduled order went to the kitchen. */
  orderReleased: { orderId: number };
  shiftClosed: { sessionId: number };
}

type Listener<Name extends keyof ShopEvents> = (event: ShopEvents[Name]) => unknown;

const listeners: { [Name in keyof ShopEvents]?: Listener<Name>[] } = {};

export function on<Name extends keyof ShopEvents>(name: Name, listener: Listener<Name>): void {
  const table: { [N in Name]?: Listener<N>[] } = listeners;
  table[name] = [...(table[name] ?? []), listener];
}

/** Tells the listeners once the surrounding transaction has committed. One that fails is logged and fails nothing. */
export function emit<Name extends keyof ShopEvents>(name: Name, event: ShopEvents[Name]): void {
  const report = (error: unknown) => log.error(`[Events] A listener of ${name} failed:`, error);
  afterCommit(() => {
    for (const listener of listeners[name] ?? []) {
      try {
        const result = listener(event);
        if (result instanceof Promise) result.catch(report);
      } catch (error) {
        report(error);
      }
    }
  });
}
