import { calculateTaxPreview } from '../../shop/selling/tax-preview.ts';
import { listTaxCategories } from '../../shop/tax/tax-settings.ts';
import { requireAnyPermission, requirePermission } from '../http/permission-guards.ts';
import { bodyOf } from '../http/request.ts';
import { failing, router } from '../http/router.ts';

// The till asks for a preview on every change of the cart, so everyone who can run a sale is let in.
const runsSales = requireAnyPermission('pos.use', 'orders.create', 'kitchen.use');

export const taxRoutes = router([
  [
    'POST',
    '/preview',
    runsSales,
    failing({ logAs: '[Tax] Preview error:' }, (req) => calculateTaxPreview(bodyOf(req))),
  ],
  ['GET', '/categories', requirePermission('tax-packs.view-test'), listTaxCategories],
]);
