import { MAINTENANCE_HANDOFF_HEADER } from '../../../db/maintenance/maintenance-handoff.ts';
import { isList, textOrUndefined } from '../../../rules/fields.ts';
import { hydrateOrder } from '../../../shop/orders/hydration.ts';
import { isLargeHistoryPage, listOrders } from '../../../shop/orders/order-list.ts';
import type { ListQuery } from '../../../shop/orders/paging.ts';
import { listAwaitingPayment, listScheduledOrders } from '../../../shop/orders/queues.ts';
import { requireOrder } from '../../../shop/orders/records.ts';
import { lookUpTicket } from '../../../shop/orders/tickets.ts';
import { Answer } from '../../http/answer.ts';
import { longRead } from '../../http/long-read.ts';
import { type ApiRequest, idOf, param } from '../../http/request.ts';
import { failing, type Handler } from '../../http/router.ts';

export const getOrders: Handler = (req) => {
  const query = firstValues(req);
  // A backup waits for a request that the Server App has forwarded, so that one must not wait for a reader.
  if (!isLargeHistoryPage(query) || req.get(MAINTENANCE_HANDOFF_HEADER))
    return listOrders(query, req.query.board_status);
  return longRead(req, 'orderPage', query, req.query.board_status).then(
    (page) => new Answer(200, page, { 'Content-Type': 'application/json; charset=utf-8' }),
  );
};

export const getOrder: Handler = (req) => ({ order: hydrateOrder(requireOrder(idOf(req))) });

export const getScheduledOrders = failing({ message: 'Failed to load scheduled orders' }, (req) =>
  listScheduledOrders(firstValues(req)),
);

export const getAwaitingPayment = failing(
  { message: 'Failed to load awaiting payment queue', logAs: '[API] Awaiting payment queue error:' },
  (req) => listAwaitingPayment(firstValues(req)),
);

export const getTicket = failing({ message: 'Failed to lookup ticket', logAs: '[API] Ticket lookup error:' }, (req) =>
  lookUpTicket(param(req, 'ticket'), firstValues(req).by),
);

function firstValues(req: ApiRequest): ListQuery {
  const entries = Object.entries(req.query).map(([name, value]) => {
    const first = isList(value) ? value[0] : value;
    return [name, textOrUndefined(first)];
  });
  return Object.fromEntries(entries);
}
