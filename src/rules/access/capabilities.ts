/*
 * Builds a fixed table that pairs display rows with the roles allowed to use them, and answers
 * whether a given role is in a row. The table is filled once, when the module loads, from the role
 * groups in `ROLE_ACCESS`, and the check takes one of its rows together with a role. The row ids
 * are a vocabulary of their own, such as `pos` beside the permission `pos.use`, so editing a
 * single permission's default roles leaves this table as it was.
 */
import type { PermissionArea } from './permissions.ts';
import { hasRole, ROLE_ACCESS, type Role } from './roles.ts';

interface Capability {
  readonly id: string;
  /**
   * The grouping differs in places from that of the permissions: `tablesManage` stands under
   * `orders` here, while `tables.manage` has the area `tables`.
   */
  readonly area: PermissionArea;
  /**
   * Equal to `id` in each row that `capability` builds, so renaming an id renames the label key
   * with it.
   */
  readonly labelKey: string;
  readonly allowedRoles: readonly Role[];
}

/**
 * Rows that name the same group share one array, so adding a role to a group widens each of them.
 * `orderStatus` and `allStaff` hold the same five roles but can be changed apart.
 */
const { allStaff, kitchen, orderStatus, owner, ownerManager, ownerManagerCashier, sales, serverApp } = ROLE_ACCESS;

function capability(id: string, area: PermissionArea, allowedRoles: readonly Role[]): Capability {
  return { id, area, labelKey: id, allowedRoles };
}

/**
 * The read-only table of what each role may do. It is for display only and ignores overrides.
 * Exported for the screens.
 */
export const PERMISSION_CAPABILITIES: readonly Capability[] = [
  capability('pos', 'orders', ownerManagerCashier),
  capability('dashboard', 'reports', owner),
  capability('ordersReadCreate', 'orders', sales),
  capability('ordersStatus', 'orders', orderStatus),
  capability('ordersCustomerDiscounts', 'orders', ownerManager),
  capability('orderItemCancel', 'orders', ownerManager),
  capability('orderItemVoid', 'orders', ownerManager),
  capability('orderItemRestore', 'orders', ownerManager),
  capability('heldOrders', 'orders', sales),
  capability('billsPayments', 'payments', ownerManagerCashier),
  capability('billDiscounts', 'payments', ownerManager),
  capability('paymentMethodsView', 'payments', allStaff),
  capability('paymentMethodsManage', 'payments', ownerManager),
  capability('printing', 'payments', ownerManagerCashier),
  capability('shiftOpen', 'payments', ownerManagerCashier),
  capability('shiftClose', 'payments', ownerManagerCashier),
  capability('customersViewCreate', 'customers', sales),
  capability('customersEdit', 'customers', ownerManagerCashier),
  capability('customerMaintenance', 'customers', ownerManager),
  capability('customerCleanup', 'customers', owner),
  capability('catalogManagement', 'menu', ownerManager),
  capability('menuImportExport', 'menu', ownerManager),
  capability('inventoryManage', 'menu', ownerManager),
  capability('tablesManage', 'orders', ownerManager),
  capability('tablesMoveOrders', 'orders', sales),
  capability('kds', 'kitchen', kitchen),
  capability('kdsPairing', 'kitchen', ownerManager),
  capability('kitchenStations', 'kitchen', ownerManager),
  capability('reports', 'reports', ownerManager),
  capability('staffViewManage', 'staff', ownerManager),
  capability('staffOwnerManager', 'staff', owner),
  capability('operationalStaff', 'staff', ownerManager),
  capability('settingsView', 'settings', allStaff),
  capability('settingsManage', 'settings', ownerManager),
  capability('taxPacksViewTest', 'settings', ownerManager),
  capability('taxPacksManage', 'settings', owner),
  capability('taxConfiguration', 'settings', ownerManager),
  capability('printTemplatesView', 'settings', ownerManager),
  capability('printTemplatesManage', 'settings', owner),
  capability('printersManage', 'settings', ownerManager),
  capability('whatsappUse', 'integrations', ownerManagerCashier),
  capability('whatsappManage', 'integrations', ownerManager),
  capability('cloudDrive', 'integrations', ownerManager),
  capability('googleDrive', 'integrations', owner),
  capability('cloudAccountData', 'integrations', owner),
  capability('databaseTools', 'system', owner),
  capability('serverApp', 'orders', serverApp),
  capability('support', 'support', allStaff),
];

/** Exported for the screens. */
export function capabilityAllows({ allowedRoles }: Capability, role: unknown): boolean {
  // `hasRole` first demands a known role key, so null or `Owner` gives false and not an error. For
  // `chef`, the row `kds` gives true and `pos` gives false.
  return hasRole(role, allowedRoles);
}
