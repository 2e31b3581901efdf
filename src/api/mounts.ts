import type { RouteTable } from './http/router.ts';
import { addonGroupRoutes } from './routes/addon-groups.ts';
import { authRoutes } from './routes/auth.ts';
import { authorizationRoutes } from './routes/authorization.ts';
import { billRoutes } from './routes/bills.ts';
import { cashClosureRoutes } from './routes/cash-closures.ts';
import { cashSessionRoutes } from './routes/cash-sessions.ts';
import { categoryRoutes } from './routes/categories.ts';
import { counterRoutes } from './routes/counters.ts';
import { customerDisplayFeedRoutes } from './routes/customer-display.ts';
import { crmRoutes, customerRoutes, customerSearchRoutes } from './routes/customers.ts';
import { databaseRoutes } from './routes/database.ts';
import { databaseToolsRoutes } from './routes/database-tools.ts';
import { diagnosticsRoutes } from './routes/diagnostics.ts';
import { expenseRoutes } from './routes/expenses.ts';
import { heldOrderRoutes } from './routes/held-orders.ts';
import { inventoryRoutes } from './routes/inventory.ts';
import { kdsRoutes } from './routes/kds.ts';
import { kitchenRoutes } from './routes/kitchen.ts';
import { kitchenStationRoutes } from './routes/kitchen-stations.ts';
import { kdsInfoRoutes, posInfoRoutes, serverAppInfoRoutes } from './routes/listener-info.ts';
import { menuCsvRoutes } from './routes/menu-csv.ts';
import { mobileRoutes } from './routes/mobile.ts';
import { moreAppsRoutes } from './routes/more-apps.ts';
import { orderItemRoutes } from './routes/order-items.ts';
import { orderRoutes } from './routes/orders/orders.ts';
import { paymentMethodRoutes } from './routes/payment-methods.ts';
import { payrollRoutes } from './routes/payroll.ts';
import { printRelayRoutes } from './routes/print-relay.ts';
import { printTemplateRoutes } from './routes/print-templates.ts';
import { printerRoutes } from './routes/printers.ts';
import { productRoutes } from './routes/products.ts';
import { purchasingRoutes } from './routes/purchasing.ts';
import { recipeRoutes } from './routes/recipes.ts';
import { refundRoutes } from './routes/refunds.ts';
import { closingReportRoutes } from './routes/reports/closing.ts';
import { reportRoutes } from './routes/reports/reports.ts';
import { analyticsSettingsRoutes } from './routes/settings/analytics.ts';
import { cloudSettingsRoutes } from './routes/settings/cloud.ts';
import { customerDisplaySettingsRoutes } from './routes/settings/customer-display.ts';
import { googleDriveRoutes } from './routes/settings/google-drive.ts';
import { googleDriveMenuRoutes } from './routes/settings/google-drive-menu.ts';
import { loyaltySignupRoutes } from './routes/settings/loyalty-signup.ts';
import { settingsRoutes } from './routes/settings/settings.ts';
import { staffRoutes } from './routes/staff.ts';
import { supplierRoutes } from './routes/suppliers.ts';
import { supplyRoutes } from './routes/supplies.ts';
import { supportRemoteRoutes } from './routes/support-remote.ts';
import { supportSnapshotRoutes } from './routes/support-snapshot.ts';
import { supportTicketRoutes } from './routes/support-ticket.ts';
import { tableRoutes } from './routes/tables.ts';
import { taxRoutes } from './routes/tax.ts';
import { taxPackRoutes } from './routes/tax-packs.ts';
import { telegramRoutes } from './routes/telegram.ts';
import { walletCardRoutes } from './routes/wallet-card.ts';
import { whatsappRoutes } from './routes/whatsapp.ts';

/** The main listener's API. A path may be listed twice; its routers are then tried in this order. */
export const MOUNTS: readonly (readonly [path: string, routes: RouteTable])[] = [
  ['/api/auth', authRoutes],
  ['/api/support-snapshot', supportSnapshotRoutes],
  ['/api/support-remote', supportRemoteRoutes],
  ['/api/categories', categoryRoutes],
  ['/api/products', productRoutes],
  ['/api/addon-groups', addonGroupRoutes],
  ['/api/orders', orderRoutes],
  ['/api/order-items', orderItemRoutes],
  ['/api/kitchen', kitchenRoutes],
  ['/api/bills', billRoutes],
  ['/api/refunds', refundRoutes],
  ['/api/cash-closures', cashClosureRoutes],
  ['/api/cash-sessions', cashSessionRoutes],
  ['/api/inventory', inventoryRoutes],
  ['/api/supplies', supplyRoutes],
  ['/api/expenses', expenseRoutes],
  ['/api/payroll', payrollRoutes],
  ['/api/recipes', recipeRoutes],
  ['/api/suppliers', supplierRoutes],
  ['/api/purchasing', purchasingRoutes],
  ['/api/tables', tableRoutes],
  ['/api/kitchen-stations', kitchenStationRoutes],
  ['/api/customers', customerRoutes],
  ['/api/staff', staffRoutes],
  ['/api/users', staffRoutes],
  ['/api/settings', cloudSettingsRoutes],
  ['/api/settings', analyticsSettingsRoutes],
  ['/api/settings', customerDisplaySettingsRoutes],
  ['/api/settings', loyaltySignupRoutes],
  ['/api/settings', googleDriveRoutes],
  ['/api/settings', googleDriveMenuRoutes],
  // Ends in `/:key`: the other routers of this path go above it.
  ['/api/settings', settingsRoutes],
  ['/api/payment-methods', paymentMethodRoutes],
  ['/api/reports', reportRoutes],
  ['/api/reports', closingReportRoutes],
  ['/api/kds', kdsRoutes],
  ['/api/customer-display', customerDisplayFeedRoutes],
  ['/api/kds-info', kdsInfoRoutes],
  ['/api/pos-info', posInfoRoutes],
  ['/api/server-app-info', serverAppInfoRoutes],
  ['/api/more-apps', moreAppsRoutes],
  ['/api/print-relay', printRelayRoutes],
  ['/api/printers', printerRoutes],
  ['/api/db', databaseRoutes],
  ['/api/db-tools', databaseToolsRoutes],
  ['/api/menu-csv', menuCsvRoutes],
  ['/api/tax-packs', taxPackRoutes],
  ['/api/held-orders', heldOrderRoutes],
  ['/api/print-templates', printTemplateRoutes],
  ['/api/whatsapp', whatsappRoutes],
  ['/api/telegram', telegramRoutes],
  ['/api/wallet-card', walletCardRoutes],
  ['/api/support-ticket', supportTicketRoutes],
  ['/api/diagnostics', diagnosticsRoutes],
  ['/api/authorization', authorizationRoutes],
  ['/api/counters', counterRoutes],
  ['/api/tax', taxRoutes],
  ['/api/mobile', mobileRoutes],
  ['/api/customers-search', customerSearchRoutes],
  ['/api/crm', crmRoutes],
];
