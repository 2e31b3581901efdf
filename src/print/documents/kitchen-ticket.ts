/*
 * Builds the ticket that tells one kitchen station what to cook, and decides by status whether an
 * order line still belongs on one. The two exported functions do not call each other: the builder
 * makes a row of each line it is given, so finished lines have to be filtered out beforehand.
 * Labels come from a single language.
 */
import { isTerminalItemStatus } from '../../rules/orders/item-statuses.ts';
import { type OrderTypeLine, orderTypeLine, type TicketLine, type TicketRow, ticketRow } from './ticket-lines.ts';
import type { Block, DirectionalText, DocumentOf, LabelContext, LabelledName, SemanticLabel } from './values.ts';
import { documentHead, primaryWordingOf } from './wording.ts';

export interface KotHeaderBlock extends Block<'kot-header'> {
  readonly banner: SemanticLabel;
  readonly stationLabel: SemanticLabel;
  readonly stationName: DirectionalText;
  /** Holds "{number}". */
  readonly orderNumberLabel: SemanticLabel;
  readonly orderNumber: DirectionalText;
  /** The label holds "{name}". */
  readonly table: LabelledName | null;
  readonly orderType: OrderTypeLine | null;
  readonly customer: LabelledName | null;
  readonly timeLabel: SemanticLabel;
  /** Database timestamp text, which the layout formats. */
  readonly timestamp: DirectionalText;
  /**
   * Null when there are no notes; the guard also accepts a ticket without this key.
   */
  readonly orderNotes?: { readonly label: SemanticLabel; readonly text: DirectionalText } | null;
}

export interface KotItemsBlock extends Block<'kot-items'> {
  readonly rows: readonly TicketRow[];
}

/** What one kitchen station is to cook for an order. The screens build it too, for raster printing. */
export type KotDocument = DocumentOf<readonly [KotHeaderBlock, KotItemsBlock]>;

/**
 * Every field is optional, and even an empty object gives a ticket with both blocks that passes
 * the guard.
 */
export interface KotPrintData {
  readonly stationName?: string;
  readonly order?: {
    readonly orderNumber?: string;
    readonly createdAt?: string;
    readonly tableName?: string;
    readonly orderType?: string;
    readonly customerName?: string;
    readonly orderNotes?: string;
  };
  readonly items?: readonly TicketLine[];
}

/**
 * Missing input never drops a block: table, customer and notes become null, and missing items give
 * an empty list of rows.
 */
export function buildKotDocument({ stationName, order, items }: KotPrintData, context: LabelContext): KotDocument {
  const words = primaryWordingOf(context);
  // Null for an empty name, and the header then holds null in place of a label and name.
  const table = words.optionalText(order?.tableName);
  const customer = words.optionalText(order?.customerName);
  // Trimmed first, so notes of spaces only count as none.
  const notes = words.optionalText(order?.orderNotes?.trim());
  return {
    ...documentHead(context),
    blocks: [
      {
        kind: 'kot-header',
        direction: words.direction,
        banner: words.label('print.kot.banner'),
        stationLabel: words.label('print.kot.station'),
        stationName: words.text(stationName),
        orderNumberLabel: words.label('pos.orderNumber'),
        orderNumber: words.text(order?.orderNumber),
        table: table && { label: words.label('pos.tableLabel'), name: table },
        orderType: orderTypeLine(order?.orderType, words),
        customer: customer && { label: words.label('pos.customer'), name: customer },
        timeLabel: words.label('print.time'),
        timestamp: words.text(order?.createdAt),
        orderNotes: notes && { label: words.label('print.note'), text: notes },
      },
      { kind: 'kot-items', direction: words.direction, rows: (items ?? []).map((line) => ticketRow(line, words)) },
    ],
  };
}

/**
 * Typed as a set of unknown values so that any status can be looked up without a cast. Cancelled,
 * voided and refunded lines are not listed, because the terminal status check covers them.
 */
const COOKED_STATUSES: ReadonlySet<unknown> = new Set(['ready', 'served', 'completed']);

/** Whether an order line with this status belongs on a new ticket. An unknown or missing status does. */
export function isKotItemPending(status: unknown): boolean {
  // Both checks name the statuses to leave out, so anything unrecognised is cooked rather than
  // lost: "preparing" and null pass, "ready" and "cancelled" do not.
  return !COOKED_STATUSES.has(status) && !isTerminalItemStatus(status);
}
