import { afterCommit } from '../db/connection.ts';
import { log } from '../platform/log.ts';

/** What the shop announces. Screens, printers and links subscribe in `app/`; the shop never knows who listens. */
export interface ShopEvents {
  /** The business profile or the tax registration was saved. */
  storeProfileSaved: { section: 'business' | 'tax' };
  /** One setting was written by its key, with the value now stored. */
  settingWritten: { key: string; value: string | null };
  /** The offline-mode switch was set, whether or not it changed. Links close or reopen their connections. */
  offlineModeSwitched: { offline: boolean };
  /** A new order was stored. The seller of an offline sale is the cashier who made it, whoever uploaded it. */
  orderPlaced: { orderId: number; sellerUserId: string };
  /** An order, its lines or its bills changed. */
  orderChanged: {
    orderId: number;
    /** The change's name in the order feed, such as "order.created"; absent for changes that the feed omits. */
    change?: string;
  };
  /** A bill was paid in full. */
  billPaid: { billId: number; orderId: number; pointsEarned: number };
  /** An optional feature was used. Only names and counts, as usage statistics may carry them. */
  featureUsed: { feature: string; action: string; check_count?: number };
  /** First-run setup has finished. */
  setupCompleted: { profile: string; serviceModel: string; businessType: string };
  staffEdited: { userId: string };
  /** The store's registered e-mail address changed because an owner's account changed. */
  ownerEmailChanged: Record<string, never>;
  /** Someone counted the drawer and closed the shift. The automatic close of a forgotten one is not announced. */
  shiftClosed: { sessionId: number; closureId: number };
  /** A business day was closed. `claimedMessageId` is the Z message that was queued with it, if any. */
  dayClosed: { closureId: number; claimedMessageId: number | null };
  /** A write to the main listener's API was answered with success, whichever route took it. */
  writeAnswered: { path: string };
  /** The main listener answered with a status of 500 or more. `route` is the pattern that matched, never the path. */
  requestFailed: { method: string; route: string; status: number };
  /** An error reached the top of the process, which keeps running. */
  errorEscaped: { origin: 'uncaughtException' | 'unhandledRejection'; error: unknown };
}

type Listener<Name extends keyof ShopEvents> = (event: ShopEvents[Name]) => unknown;

const listeners: { [Name in keyof ShopEvents]?: Listener<Name>[] } = {};

export function on<Name extends keyof ShopEvents>(name: Name, listener: Listener<Name>): void {
  const table: { [N in Name]?: Listener<N>[] } = listeners;
  table[name] = [...(table[name] ?? []), listener];
}

/** Tells the listeners once the surrounding transaction has committed. A listener's failure is only logged. */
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
