import { type Cafe, enableTax } from './cafe.ts';
import type { Client } from './client.ts';
import { timed } from './timing.ts';

const FLOAT_CENTS = 10_000;
const FIRST_LOOKS = ['/api/cash-sessions/current', '/api/orders?view=unpaid', '/api/kds/orders'];

/** One sale in this many is to a known customer. */
const SALES_PER_REGULAR = 4;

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
  private readonly openOrders: Order[] = [];

  constructor(
    readonly client: Client,
    private readonly cafe: Cafe,
  ) {}

  /**
   * Switches tax on, opens the shift and takes the first looks, whose time it gives. They build the connection's TEMP
   * indexes, which every later sale then has to keep, as in a real shop.
   */
  async startTrading(): Promise<number> {
    await enableTax(this.client);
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

  /** An address may read orders 120 times a minute, so the reads come as from many tills behind a local proxy. */
  timeRead(path: string): Promise<number> {
    const till = { 'x-forwarded-for': `192.168.1.${1 + (this.reads++ % 200)}` };
    return timed(() => this.client.send('GET', path, undefined, till));
  }

  async sellAndServe(sales: number): Promise<void> {
    for (let sale = 0; sale < sales; sale++) await this.serve(await this.sell());
  }

  async seatTable(table_id: string): Promise<void> {
    this.openOrders.push(await this.placeOrder({ type: 'dine_in', table_id }));
  }

  async settleTables(): Promise<void> {
    for (const order of this.openOrders.splice(0)) await this.billAndPay(order);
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
    const { regulars } = this.cafe;
    const regular = regulars[this.sales++ % (regulars.length * SALES_PER_REGULAR)];
    const order = await this.placeOrder({ type: 'takeaway', customer_id: regular?.id });
    await this.billAndPay(order);
    return order;
  }

  private async placeOrder(fields: object): Promise<Order> {
    return (await this.client.post<{ order: Order }>('/api/orders', { ...fields, items: this.cafe.items })).order;
  }

  private async billAndPay(order: Order): Promise<void> {
    const { bill } = await this.client.post<{ bill: { id: number } }>('/api/bills/generate', { order_id: order.id });
    await this.client.post(`/api/bills/${bill.id}/payments`, { payments: [{ method: 'cash' }] });
  }

  /** Takes the order off the kitchen's board, which would otherwise grow with every sale. */
  private async serve(order: Order): Promise<void> {
    for (const { id } of order.items) {
      await this.client.send('PATCH', `/api/kds/items/${id}/status`, { status: 'served' });
    }
  }
}
