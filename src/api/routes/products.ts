import type { Response } from 'express';
import { isOneOf } from '../../rules/fields.ts';
import { fetchImage } from '../../shop/catalog/products/image-fetch.ts';
import { getProductImage } from '../../shop/catalog/products/images.ts';
import {
  getProduct,
  getProductPopularity,
  listProducts,
  POPULARITY_WINDOW_DAYS,
} from '../../shop/catalog/products/reads.ts';
import {
  applyGlobalRate,
  changeProductStock,
  countGlobalRateCandidates,
  createProduct,
  deleteProduct,
  updateProduct,
} from '../../shop/catalog/products/writes.ts';
import { hasPermission } from '../../shop/identity/authorization.ts';
import { created } from '../http/answer.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, idOf, queryText, userIdOf } from '../http/request.ts';
import { getHttpRequestSignal } from '../http/request-tracking.ts';
import { failing, router } from '../http/router.ts';

const view = requirePermission('catalog.view');
const manage = requirePermission('catalog.manage');

export const productRoutes = router([
  ['GET', '/popularity', view, failing({ logAs: '[API] Product popularity failed:' }, getPopularity)],
  ['GET', '/', view, getProducts],
  // Open to all, because an image element cannot send a token.
  ['GET', '/:id/image', getImage],
  ['GET', '/:id', view, (req) => ({ product: getProduct(idOf(req), wantsInactiveVariants(req)) })],
  ['POST', '/fetch-url', manage, leavingAtFirstWait(postFetchUrl)],
  ['POST', '/', manage, (req) => created({ product: createProduct(bodyOf(req), userIdOf(req)) })],
  ['PUT', '/:id', manage, (req) => ({ product: updateProduct(idOf(req), bodyOf(req), userIdOf(req)) })],
  ['DELETE', '/:id', manage, removeProduct],
  ['POST', '/:id/stock', requirePermission('inventory.manage'), postStock],
  ['GET', '/loyalty/global-rate-candidates', manage, () => ({ count: countGlobalRateCandidates() })],
  ['POST', '/loyalty/apply-global-rate', manage, () => ({ updated: applyGlobalRate() })],
]);

/** What is inactive shows only to those who may bring it back; for anyone else the parameter is ignored. */
export function wantsInactive(req: ApiRequest, parameter: string): boolean {
  return queryText(req, parameter) === 'true' && hasPermission(userIdOf(req), 'catalog.manage');
}

function wantsInactiveVariants(req: ApiRequest): boolean {
  return wantsInactive(req, 'include_inactive_variants');
}

function getPopularity() {
  return { days: POPULARITY_WINDOW_DAYS, counts: getProductPopularity() };
}

function getProducts(req: ApiRequest) {
  const filter = {
    categoryId: queryText(req, 'category_id'),
    activeOnly: isOneOf(['true', '1'], queryText(req, 'active')),
    search: queryText(req, 'search'),
    barcode: queryText(req, 'barcode'),
    lowStockOnly: queryText(req, 'low_stock') === 'true',
  };
  return { products: listProducts(filter, wantsInactiveVariants(req)) };
}

/** Writes the answer itself: `res.send` would also accept a weak or listed tag as a match. */
function getImage(req: ApiRequest, res: Response): void {
  const { mediaType, bytes, digest } = getProductImage(idOf(req));
  const validators = { ETag: `"${digest}"`, 'Cache-Control': 'no-cache' };
  if (req.get('If-None-Match') === validators.ETag) res.writeHead(304, validators).end();
  else res.writeHead(200, { ...validators, 'Content-Type': mediaType, 'Content-Length': bytes.length }).end(bytes);
}

async function postFetchUrl(req: ApiRequest) {
  return { data: await fetchImage(bodyOf(req).url, getHttpRequestSignal(req)) };
}

function removeProduct(req: ApiRequest) {
  deleteProduct(idOf(req));
  return { message: 'Product deleted' };
}

function postStock(req: ApiRequest) {
  return { product: changeProductStock(idOf(req), bodyOf(req), userIdOf(req)) };
}
