import { withTxn } from '../../db/connection.ts';
import type { TelegramLowStockAlertRow } from '../../db/rows/outboxes.ts';
import { sql } from '../../db/sql.ts';
import { now, toDbTimestamp } from '../../db/timestamps.ts';
import { computeRestockLine, type RestockCandidate } from '../../rules/stock/restock.ts';
import { loadRestockCandidates } from '../../shop/purchasing/restock.ts';
import { restockTextFormatter } from '../../shop/purchasing/restock-text.ts';
import { resolveReportLanguage } from '../../shop/settings/report-language.ts';
import { findSupplier } from '../../shop/stock/suppliers.ts';
import { discardPendingMessages, enqueueTelegramMessage } from './outbox.ts';
import { isDeliveryConfigured, isNoticeActive } from './settings.ts';

type Item = Pick<RestockCandidate, 'kind' | 'id'>;

const keyOf = ({ kind, id }: Item) => `${kind}:${id}`;

/** Alerts once for each fall to the threshold, re-arms what has been restocked, and gives the number of new alerts. */
export function checkLowStockAlerts(): number {
  if (!isNoticeActive('lowStock')) return 0;
  const low = loadLowItems();
  const alerted = sql<Item>('SELECT item_kind AS kind, item_id AS id FROM telegram_low_stock_alerts').all();
  const restocked = without(alerted, low);
  const fresh = without(low, alerted);
  if (restocked.length === 0 && fresh.length === 0) return 0;

  const at = new Date();
  const alertedAt = toDbTimestamp(at);
  withTxn(() => {
    for (const { kind, id } of restocked) {
      sql('DELETE FROM telegram_low_stock_alerts WHERE item_kind = ? AND item_id = ?').run(kind, id);
    }
    for (const item of fresh) {
      const payload = renderLowStockAlertText(item, resolveReportLanguage(), at);
      const dedupeKey = `low_stock:${keyOf(item)}:${alertedAt}`;
      recordAlert(item, alertedAt, enqueueTelegramMessage({ kind: 'low_stock', payload, dedupeKey }));
    }
  });
  return fresh.length;
}

/** False once the item has been restocked or the alerts have been switched off: the message is then out of date. */
export function isAlertStillOpen(outboxId: number): boolean {
  const alert = sql<TelegramLowStockAlertRow>('SELECT * FROM telegram_low_stock_alerts WHERE outbox_id = ?');
  return isNoticeActive('lowStock') && alert.get(outboxId) !== undefined;
}

/** Wraps a change of the Telegram settings, so that switching on does not flood the group with old messages. */
export function withAlertSeeding(change: () => void): void {
  withTxn(() => {
    const wasConfigured = isDeliveryConfigured();
    const wasAlerting = isNoticeActive('lowStock');
    change();
    if (!wasConfigured && isDeliveryConfigured()) discardPendingMessages();
    if (!wasAlerting && isNoticeActive('lowStock')) seedLowStockAlerts();
  });
}

/** What is low already counts as alerted; the list at the shift's close covers it. */
function seedLowStockAlerts(): void {
  sql('DELETE FROM telegram_low_stock_alerts').run();
  for (const item of loadLowItems()) recordAlert(item, now(), null);
}

function loadLowItems(): RestockCandidate[] {
  return loadRestockCandidates().filter((item) => item.low_stock_threshold !== null);
}

function without<T extends Item>(items: T[], others: Item[]): T[] {
  const excluded = new Set(others.map(keyOf));
  return items.filter((item) => !excluded.has(keyOf(item)));
}

function recordAlert({ kind, id }: Item, alertedAt: string, outboxId: number | null): void {
  sql(
    'INSERT OR IGNORE INTO telegram_low_stock_alerts (item_kind, item_id, alerted_at, outbox_id) VALUES (?, ?, ?, ?)',
  ).run(kind, id, alertedAt, outboxId);
}

function renderLowStockAlertText(item: RestockCandidate, language: string, at: Date): string {
  const { label, qty, unit, buy, price, dateTime } = restockTextFormatter(language);
  const line = computeRestockLine(item);
  const threshold = line.low_stock_threshold;
  const minimum = threshold === null ? '' : ` (${label('print.restock.minimum')} ${qty(threshold)})`;
  const supplier = item.supplier_id === null ? undefined : findSupplier(item.supplier_id);
  return [
    `\u26A0\uFE0F ${label('print.restock.lowStockAlert')}: ${line.name}`,
    `${label('print.restock.inStock')} ${qty(line.stock)} ${unit(line.unit)}${minimum}`,
    `${label('print.restock.buy')} ${buy(line)} — ${price(line)}`,
    supplier?.deleted_at === null
      ? [supplier.name, supplier.phone].filter(Boolean).join(' · ')
      : label('print.restock.noSupplier'),
    ...(line.negative_stock ? [`\u26A0 ${label('print.restock.checkCount')}`] : []),
    dateTime(at),
  ].join('\n');
}
