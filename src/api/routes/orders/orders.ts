import { ITEM_PRICE_OVERRIDE_PERMISSION } from '../../../shop/orders/price-overrides.ts';
import { requireAnyPermission, requirePermission } from '../../http/permission-guards.ts';
import { router } from '../../http/router.ts';
import { patchSchedule, postRelease } from '../scheduled-orders.ts';
import {
  deleteStampReward,
  handleItemDiscount,
  handleOrderDiscount,
  patchCustomer,
  patchItemCancel,
  patchItemEdit,
  patchItemPrice,
  patchItemRestore,
  patchStatus,
  patchToTakeaway,
  postStampReward,
} from './changes.ts';
import {
  orderItemCancelRateLimit,
  orderReadRateLimit,
  orderWriteRateLimit,
  scheduledOrderReadRateLimit,
} from './limits.ts';
import { postOrder, postOrderItems } from './placing.ts';
import { getAwaitingPayment, getOrder, getOrders, getScheduledOrders, getTicket } from './reads.ts';

const canRead = requirePermission('orders.read');
const canCreate = requirePermission('orders.create');
const canSchedule = requireAnyPermission('orders.create', 'orders.status.update');
const canDiscount = requirePermission('orders.discount.apply');
const canGiveGifts = requirePermission('payments.take');
const canOverridePrice = requirePermission(ITEM_PRICE_OVERRIDE_PERMISSION);

export const orderRoutes = router([
  ['GET', '/', orderReadRateLimit, canRead, getOrders],
  ['GET', '/scheduled', scheduledOrderReadRateLimit, canRead, getScheduledOrders],
  ['GET', '/awaiting-payment', orderReadRateLimit, canRead, getAwaitingPayment],
  ['GET', '/by-ticket/:ticket', orderReadRateLimit, canRead, getTicket],
  ['GET', '/:id', orderReadRateLimit, canRead, getOrder],
  ['POST', '/', orderWriteRateLimit, canCreate, postOrder],
  ['PATCH', '/:id/schedule', orderWriteRateLimit, canSchedule, patchSchedule],
  ['POST', '/:id/release', orderWriteRateLimit, canSchedule, postRelease],
  ['POST', '/:id/items', orderWriteRateLimit, canCreate, postOrderItems],
  ['PATCH', '/:id/status', orderWriteRateLimit, requirePermission('orders.status.update'), patchStatus],
  ['PATCH', '/:id/customer', orderWriteRateLimit, requirePermission('orders.customer.update'), patchCustomer],
  ['PATCH', '/:id/convert-to-takeaway', orderWriteRateLimit, canCreate, patchToTakeaway],
  ['PATCH', '/:id/discount', orderWriteRateLimit, canDiscount, handleOrderDiscount],
  ['POST', '/:id/discount', orderWriteRateLimit, canDiscount, handleOrderDiscount],
  ['PATCH', '/:id/items/:itemId/discount', orderWriteRateLimit, canDiscount, handleItemDiscount],
  ['POST', '/:id/items/:itemId/discount', orderWriteRateLimit, canDiscount, handleItemDiscount],
  ['POST', '/:id/items/:itemId/stamp-reward', orderWriteRateLimit, canGiveGifts, postStampReward],
  ['DELETE', '/:id/items/:itemId/stamp-reward', orderWriteRateLimit, canGiveGifts, deleteStampReward],
  ['PATCH', '/:id/items/:itemId/price', orderWriteRateLimit, canOverridePrice, patchItemPrice],
  // Cancel and restore check their own permissions: a cancel's depends on how far the kitchen has got with the line.
  ['PATCH', '/:orderId/items/:itemId/cancel', orderItemCancelRateLimit, patchItemCancel],
  ['PATCH', '/:orderId/items/:itemId/edit', orderWriteRateLimit, requirePermission('orders.item.edit'), patchItemEdit],
  ['PATCH', '/:orderId/items/:itemId/restore', orderWriteRateLimit, patchItemRestore],
]);
