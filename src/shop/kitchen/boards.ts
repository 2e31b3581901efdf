/** The kitchen's board of live orders. Four endpoints show the same lines, each in its own format. */
import type { DiningTableRow, OrderItemRow, OrderRow } from '../../db/rows/sales.ts';
import { JSON_LIST, sql } from '../../db/sql.ts';
import type { Fields } from '../../rules/fields.ts';
import { groupBy, indexBy } from '../../rules/lists.ts';
import { attachEffectiveAddons, parseItemJson } from '../orders/records.ts';
import { findLiveOrders } from './live-orders.ts';
import { isShownInKitchen } from './order-view.ts';
import { projectKdsItem, projectKdsOrder, projectKdsTable } from './projections.ts';
import { isLineInScope, type KitchenScope } from './scope.ts';

interface BoardForm {
  /** What an order says of its table, besides the table's station. */
  tableFields: (table: DiningTableRow | undefined) => Fields;
  /** `table` is the whole row for an unrestricted viewer, not the name alone. */
  wholeTable?: true;
  tableBeforeItems?: true;
  /** The lines' JSON columns go out as they are stored. */
  storedJson?: true;
  categoryNames?: true;
  /** The lines are in the order of their creation times, not of their ids. */
  linesByTime?: true;
}

const BOARD_FORMS = {
  socket: { tableFields: (table) => ({ table_name: table?.number ?? null }) },
  kitchenListener: { tableFields: (table) => ({ table_number: table?.number ?? null }), tableBeforeItems: true },
  stationBoard: {
    tableFields: (table) => ({
      table_name: table?.number ?? null,
      floor: table?.floor ?? null,
      section: table?.section ?? null,
    }),
    storedJson: true,
    categoryNames: true,
    linesByTime: true,
  },
  ordersList: { tableFields: () => ({}), wholeTable: true },
} satisfies Record<string, BoardForm>;

type StoredLine = OrderItemRow & { category_id: string | null };
type BoardLine = Pick<StoredLine, 'id' | 'order_id' | 'status' | 'category_id'>;

interface LiveOrder {
  order: OrderRow & { kitchen_station_id: string | null };
  table: DiningTableRow | undefined;
  lines: BoardLine[];
}

/** A snapshot of everything that is live in the kitchen. It is read once and serves any number of scopes. */
export class LiveBoard {
  private readonly form: BoardForm;
  private readonly orders: LiveOrder[];
  /** When this board changes by itself; see `hasOrderLeft`. */
  readonly firstDayFrom: string | null;

  constructor(form: keyof typeof BOARD_FORMS) {
    const { ids, firstDayFrom } = findLiveOrders();
    this.form = BOARD_FORMS[form];
    this.orders = readLiveOrders(ids, this.form);
    this.firstDayFrom = firstDayFrom;
  }

  seenBy(scope: KitchenScope): { orders: Fields[]; counts: Record<string, number> } {
    const orders: Fields[] = [];
    const counts: Record<string, number> = {};
    for (const { order, table, lines } of this.orders) {
      const shown = lines.filter((line) => isLineInScope(scope, order.kitchen_station_id, line.category_id));
      if (shown.length > 0) orders.push(this.entry({ order, table, lines: shown }, scope.restricted));
      for (const { status } of shown) counts[status] = (counts[status] ?? 0) + 1;
    }
    return { orders, counts };
  }

  private entry(live: LiveOrder, restricted: boolean): Fields {
    const order = projectKdsOrder(live.order, restricted);
    const items = live.lines.map((line) => projectKdsItem(line, restricted));
    const table = this.form.wholeTable ? projectKdsTable(live.table, restricted) : namedTable(live.table?.number);
    return this.form.tableBeforeItems ? { ...order, table, items } : { ...order, items, table };
  }
}

export function namedTable(number: string | null | undefined): { name: string } | null {
  return number ? { name: number } : null;
}

/** Oldest first, in at most five statements. "+" stops the planner from scanning all orders by time. */
function readLiveOrders(ids: string, form: BoardForm): LiveOrder[] {
  const orders = sql<OrderRow>(`SELECT * FROM orders WHERE id IN ${JSON_LIST} ORDER BY +created_at, id`).all(ids);
  if (orders.length === 0) return [];

  const linesByOrder = groupBy(readShownLines(orders, form), ({ order_id }) => order_id);
  const tables = sql<DiningTableRow>(`SELECT * FROM tables WHERE id IN ${JSON_LIST}`).all(
    JSON.stringify(orders.flatMap(({ table_id }) => table_id ?? [])),
  );
  const tablesById = indexBy(tables, ({ id }): string | null => id);

  return orders.map((row) => {
    const table = tablesById.get(row.table_id);
    const order = { ...row, ...form.tableFields(table), kitchen_station_id: table?.kitchen_station_id ?? null };
    return { order, table, lines: linesByOrder.get(row.id) ?? [] };
  });
}

function readShownLines(orders: readonly OrderRow[], form: BoardForm): BoardLine[] {
  const categoryName = ', (SELECT name FROM categories WHERE id = products.category_id) AS category_name';
  const lines = sql<StoredLine>(
    `SELECT line.*, products.category_id ${form.categoryNames ? categoryName : ''}
     FROM order_items AS line LEFT JOIN products ON products.id = line.product_id
     WHERE line.order_id IN ${JSON_LIST}
     ORDER BY line.order_id, ${form.linesByTime ? 'line.created_at,' : ''} line.id`,
  )
    .all(JSON.stringify(orders.map(({ id }) => id)))
    .filter(isShownInKitchen);
  return attachEffectiveAddons<BoardLine>(form.storedJson ? lines : lines.map(parseItemJson));
}
