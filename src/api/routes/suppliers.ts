import {
  createSupplier,
  getSupplier,
  listSuppliers,
  readSupplierSearch,
  softDeleteSupplier,
  updateSupplier,
} from '../../shop/stock/suppliers.ts';
import { created } from '../http/answer.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { type ApiRequest, bodyOf, param } from '../http/request.ts';
import { router } from '../http/router.ts';

const view = requirePermission('purchasing.view');
const manage = requirePermission('purchasing.manage');

export const supplierRoutes = router([
  ['GET', '/', view, (req) => ({ suppliers: listSuppliers(readSupplierSearch(req.query.search)) })],
  ['POST', '/', manage, (req) => created({ supplier: createSupplier(bodyOf(req)) })],
  ['GET', '/:id', view, (req) => ({ supplier: getSupplier(param(req, 'id')) })],
  ['PUT', '/:id', manage, (req) => ({ supplier: updateSupplier(param(req, 'id'), bodyOf(req)) })],
  ['DELETE', '/:id', manage, deleteSupplier],
]);

function deleteSupplier(req: ApiRequest) {
  softDeleteSupplier(param(req, 'id'));
  return { success: true };
}
