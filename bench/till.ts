import { randomUUID } from 'node:crypto';
import { APPROVAL_PIN, type Cafe } from './cafe.ts';
import type { Client } from './client.ts';
import { timed } from './timing.ts';

const FLOAT_CENTS = 10_000;
const FIRST_LOOKS = ['/api/cash-sessions/current', '/api/orders?view=unpaid', '/api/kds/orders'];

/** One sale in this many is to a known customer. */
const SALES_PER_REGULAR = 4;
const SALES_PER_TABLE = 3;
const SALES_PER_REFUND = 50;

interface Order {
  id: number;
  items: { id: number }[];
}

interface Shift {
  id: number;
  expected_cash_cents: number;
}

/** What the staff do in a day, as requests. */
export class Till {
  private sales = 0;
  private reads = 0;

  constructor(
    readonly client: Client,
    private readonly cafe: Cafe,
  ) {}

  /** Opens the shift, and gives the time that a till's first reads take. */
  async startTrading(): Promise<number> {
    await this.openShift();
    return timed(() => Promise.all(FIRST_LOOKS.map((path) => this.client.get(path))));
  }

  async openShift(): Promise<void> {
    await this.client.post('/api/cash-sessions/open', { opening_float_cents: FLOAT_CENTS });
  }

  /** Serving is not part of the time. `settled` is waited for after the sale and again after serving. */
  async timeSale(settled?: () => Promise<void>): Promise<number> {
    const start = performance.now();
    const order = await this.sell();
    await settled?.();
    const duration = performance.now() - start;
    await this.serve(order);
    await settled?.();
    return duration;
  }

  /** One address may read orders 120 times a minute, so the reads pretend to come from many tills behind a proxy. */
  timeRead(path: string): Promise<number> {
    const till = { 'x-forwarded-for': `192.168.1.${1 + (this.reads++ % 200)}` };
    return timed(() => this.client.send('GET', path, undefined, till));
  }

  async sellAndServe(sales: number): Promise<void> {
    for (let sale = 0; sale < sales; sale++) await this.serve(await this.sell());
  }

  /** As varied as a real day: at tables and to take away, in cash and by card, with receipts and a few refunds. */
  async tradeDay(sales: number): Promise<void> {
    const { tableIds } = this.cafe;
    for (let sale = 1; sale <= sales; sale++) {
      const atTable = sale % SALES_PER_TABLE === 0;
      const table_id = tableIds[(sale / SALES_PER_TABLE) % tableIds.length];
      const place = atTable ? { type: 'dine_in', table_id } : { type: 'takeaway' };
      const order = await this.placeOrder({ ...place, customer_id: this.nextCustomerId() });
      await this.serve(order);
      const billId = await this.billAndPay(order, sale % 2 === 0 ? 'cash' : 'card');
      await this.client.post(`/api/bills/${billId}/print`, { print_type: 'receipt' });
      if (sale % SALES_PER_REFUND === 0) await this.refundLastLine(order, billId);
    }
  }

  async seatTable(table_id: string): Promise<void> {
    await this.placeOrder({ type: 'dine_in', table_id });
  }

  /** Gives the cash that was counted. */
  async closeShift(): Promise<number> {
    const { id, expected_cash_cents } = await this.client.get<Shift>('/api/cash-sessions/current');
    await this.client.post(`/api/cash-sessions/${id}/close`, { counted_cash_cents: expected_cash_cents });
    return expected_cash_cents;
  }

  async closeDay(business_date: string, counted_cash_cents: number): Promise<void> {
    const count = { business_date, opening_float_cents: FLOAT_CENTS, counted_cash_cents };
    await this.client.post('/api/cash-closures', count);
  }

  /** An order of three lines, its bill and a cash payment. */
  private async sell(): Promise<Order> {
    const order = await this.placeOrder({ type: 'takeaway', customer_id: this.nextCustomerId() });
    await this.billAndPay(order);
    return order;
  }

  private nextCustomerId(): string | undefined {
    const { regulars } = this.cafe;
    return regulars[this.sales++ % (regulars.length * SALES_PER_REGULAR)]?.id;
  }

  private async placeOrder(fields: object): Promise<Order> {
    return (await this.postOnce<{ order: Order }>('/api/orders', { ...fields, items: this.cafe.items })).order;
  }

  /** Gives the id of the bill. */
  private async billAndPay(order: Order, method = 'cash'): Promise<number> {
    const { bill } = await this.client.post<{ bill: { id: number } }>('/api/bills/generate', { order_id: order.id });
    await this.postOnce(`/api/bills/${bill.id}/payments`, { payments: [{ method }] });
    return bill.id;
  }

  private async refundLastLine({ items }: Order, bill_id: number): Promise<void> {
    const { user } = await this.client.get<{ user: { id: string } }>('/api/auth/me');
    const approval = { approver_id: user.id, override_pin: APPROVAL_PIN };
    await this.postOnce('/api/refunds', { bill_id, order_item_id: items.at(-1)?.id, method: 'cash', ...approval });
  }

  /** With a key, as tills send it, so that the register keeps the answer for a repeat. */
  private postOnce<Answer>(path: string, body: object): Promise<Answer> {
    return this.client.post(path, body, { 'idempotency-key': randomUUID() });
  }

  /** Takes the order off the kitchen's board, which would otherwise grow with every sale. */
  private async serve(order: Order): Promise<void> {
    for (const { id } of order.items) {
      await this.client.send('PATCH', `/api/kds/items/${id}/status`, { status: 'served' });
    }
  }
}
