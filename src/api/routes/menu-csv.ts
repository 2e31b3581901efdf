import { BYTE_ORDER_MARK } from '../../rules/csv.ts';
import { exportAddons, exportCategories, exportProducts } from '../../shop/catalog/menu-csv/exports.ts';
import { importAddons } from '../../shop/catalog/menu-csv/import-addons.ts';
import { importCategories } from '../../shop/catalog/menu-csv/import-categories.ts';
import { importProducts } from '../../shop/catalog/menu-csv/import-products.ts';
import { menuTemplate } from '../../shop/catalog/menu-csv/templates.ts';
import { type Answer, attachment } from '../http/answer.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requirePermission } from '../http/permission-guards.ts';
import { missingCountryAsCode } from '../http/plain-failures.ts';
import { type ApiRequest, bodyOf, param, userIdOf } from '../http/request.ts';
import { failing, type Handler, router } from '../http/router.ts';

const allowed = requirePermission('catalog.import-export');

export const menuCsvRoutes = router([
  ['GET', '/template/:type', allowed, getTemplate],
  ['GET', '/export/categories', allowed, exporting('categories-export.csv', exportCategories)],
  ['GET', '/export/products', allowed, exporting('products-export.csv', exportProducts)],
  ['GET', '/export/addons', allowed, exporting('addons-export.csv', exportAddons)],
  ['POST', '/import/categories', allowed, importing(importCategories)],
  ['POST', '/import/products', allowed, importing(importProducts)],
  ['POST', '/import/addons', allowed, importing(importAddons)],
]);

function getTemplate(req: ApiRequest): Answer {
  const type = param(req, 'type');
  return csvFile(`${type}-template.csv`, menuTemplate(type));
}

function exporting(fileName: string, write: () => string): Handler {
  return failing(failsAs('Menu CSV export failed'), () => csvFile(fileName, write()));
}

function importing(merge: (csv: unknown, actorUserId: string) => object): Handler {
  return failing(failsAs('Menu CSV import failed'), (req) => merge(bodyOf(req).csv, userIdOf(req)));
}

function csvFile(fileName: string, content: string): Answer {
  return attachment({ fileName, contentType: 'text/csv; charset=utf-8', content: BYTE_ORDER_MARK + content });
}

function failsAs(message: string): FailurePolicy {
  return {
    message,
    logAs: `[API] ${message}:`,
    translate: missingCountryAsCode,
  };
}
