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
  ['/api/authorization', authorizationRoutes],
  ['/api/staff', staffRoutes],
  ['/api/users', staffRoutes],
  ['/api/categories', categoryRoutes],
  ['/api/products', productRoutes],
  ['/api/addon-groups', addonGroupRoutes],
  ['/api/menu-csv', menuCsvRoutes],
  ['/api/inventory', inventoryRoutes],
  ['/api/supplies', supplyRoutes],
  ['/api/recipes', recipeRoutes],
  ['/api/suppliers', supplierRoutes],
  ['/api/purchasing', purchasingRoutes],
  ['/api/diagnostics', diagnosticsRoutes],
  ['/api/expenses', expenseRoutes],
  ['/api/payroll', payrollRoutes],
  ['/api/reports', reportRoutes],
  ['/api/db', databaseRoutes],
  ['/api/db-tools', databaseToolsRoutes],
  ['/api/tax', taxRoutes],
  ['/api/tax-packs', taxPackRoutes],
  ['/api/bills', billRoutes],
  ['/api/refunds', refundRoutes],
  ['/api/payment-methods', paymentMethodRoutes],
  ['/api/cash-closures', cashClosureRoutes],
  ['/api/cash-sessions', cashSessionRoutes],
  ['/api/reports', closingReportRoutes],
  ['/api/counters', counterRoutes],
  ['/api/orders', orderRoutes],
  ['/api/order-items', orderItemRoutes],
  ['/api/held-orders', heldOrderRoutes],
  ['/api/tables', tableRoutes],
  ['/api/kitchen', kitchenRoutes],
  ['/api/kitchen-stations', kitchenStationRoutes],
  ['/api/kds', kdsRoutes],
  ['/api/customer-display', customerDisplayFeedRoutes],
  ['/api/kds-info', kdsInfoRoutes],
  ['/api/pos-info', posInfoRoutes],
  ['/api/server-app-info', serverAppInfoRoutes],
  ['/api/printers', printerRoutes],
  ['/api/print-relay', printRelayRoutes],
  ['/api/print-templates', printTemplateRoutes],
  ['/api/customers', customerRoutes],
  ['/api/customers-search', customerSearchRoutes],
  ['/api/crm', crmRoutes],
  ['/api/wallet-card', walletCardRoutes],
  ['/api/mobile', mobileRoutes],
  ['/api/settings', cloudSettingsRoutes],
  ['/api/settings', analyticsSettingsRoutes],
  ['/api/whatsapp', whatsappRoutes],
  ['/api/telegram', telegramRoutes],
  ['/api/support-ticket', supportTicketRoutes],
  ['/api/support-remote', supportRemoteRoutes],
  ['/api/support-snapshot', supportSnapshotRoutes],
  ['/api/more-apps', moreAppsRoutes],
  ['/api/settings', customerDisplaySettingsRoutes],
  ['/api/settings', loyaltySignupRoutes],
  ['/api/settings', googleDriveRoutes],
  ['/api/settings', googleDriveMenuRoutes],
  // Ends in `/:key`: the other routers of this path go above it.
  ['/api/settings', settingsRoutes],
];
