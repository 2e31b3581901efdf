/*
 * Defines the catalogue of permissions with the roles that hold each by default, and answers
 * questions about it by id. The definitions are the single source: the id type, the ordered id
 * list, the lookup map and the list of protected ids are all derived from them when the module
 * loads. Unchecked text passes through the two type guards to become a `PermissionId`, and the
 * default check ends in `hasRole`. Overrides play no part here; `decide` asks for the default only
 * after it has found no override.
 */
import { hasRole, ROLE_ACCESS, type Role } from './roles.ts';

/** The group under which the screens show a permission. */
export type PermissionArea =
  | 'orders'
  | 'tables'
  | 'payments'
  | 'cash'
  | 'customers'
  | 'menu'
  | 'inventory'
  | 'kitchen'
  | 'reports'
  | 'staff'
  | 'authorization'
  | 'settings'
  | 'tax'
  | 'printing'
  | 'integrations'
  | 'system'
  | 'apps'
  | 'support';

/** For display only: nothing here acts on it. */
type Risk = 'standard' | 'sensitive' | 'destructive';

/**
 * These are the same arrays that `capabilities.ts` uses. Adding a role to a group therefore
 * changes the default of each permission built from it and the display table as well.
 */
const { allStaff, kitchen, owner, ownerManager, ownerManagerCashier, sales, serverApp } = ROLE_ACCESS;

/**
 * `Id` is inferred as the literal text that the caller passes, and `PermissionId` is built from
 * those literals. If the parameter were a plain `string`, the union would widen to `string` and a
 * misspelt id would compile.
 */
function permission<const Id extends string>(id: Id, area: PermissionArea, defaultRoles: readonly Role[], risk: Risk) {
  // `configurable` has the type `boolean` here, not `true`, which lets `fixedPermission` share
  // this signature and put false in its place.
  return { id, area, defaultRoles, configurable: true, risk };
}

/** A permission for which the editor accepts no override. */
const fixedPermission: typeof permission = (...definition) => ({ ...permission(...definition), configurable: false });

/**
 * Every list of permissions that the register answers follows this order. Ids are stored in override and audit rows, so
 * one is never renamed or reused. Shops keep only their differences, so a changed default acts like a data migration.
 */
export const PERMISSION_DEFINITIONS = [
  permission('pos.use', 'orders', ownerManagerCashier, 'standard'),
  permission('orders.read', 'orders', sales, 'standard'),
  permission('orders.create', 'orders', sales, 'standard'),
  permission('orders.status.update', 'orders', allStaff, 'standard'),
  permission('orders.customer.update', 'orders', ownerManager, 'standard'),
  permission('orders.discount.apply', 'orders', ownerManagerCashier, 'sensitive'),
  permission('orders.item.cancel', 'orders', ownerManager, 'sensitive'),
  permission('orders.item.void', 'orders', sales, 'sensitive'),
  permission('orders.item.edit', 'orders', owner, 'sensitive'),
  fixedPermission('orders.item.price_override', 'orders', owner, 'sensitive'),
  permission('orders.item.restore', 'orders', ownerManager, 'sensitive'),
  permission('held-orders.manage', 'orders', sales, 'standard'),

  permission('tables.view', 'tables', allStaff, 'standard'),
  permission('tables.manage', 'tables', ownerManager, 'standard'),
  permission('tables.orders.move', 'tables', sales, 'standard'),

  permission('bills.read', 'payments', ownerManagerCashier, 'sensitive'),
  permission('bills.generate', 'payments', ownerManagerCashier, 'sensitive'),
  permission('payments.take', 'payments', ownerManagerCashier, 'sensitive'),
  permission('bills.discount.apply', 'payments', ownerManager, 'sensitive'),
  permission('bills.print', 'payments', ownerManagerCashier, 'standard'),
  permission('refunds.view', 'payments', ownerManagerCashier, 'sensitive'),
  permission('refunds.initiate', 'payments', ownerManager, 'sensitive'),
  permission('payment-methods.view', 'payments', allStaff, 'standard'),
  permission('payment-methods.manage', 'payments', ownerManager, 'sensitive'),
  permission('expenses.view', 'payments', ownerManager, 'standard'),
  permission('expenses.manage', 'payments', ownerManager, 'sensitive'),
  permission('expenses.pay', 'payments', ownerManager, 'sensitive'),
  permission('expenses.reverse', 'payments', ownerManager, 'sensitive'),

  permission('cash.shifts.view', 'cash', ownerManagerCashier, 'sensitive'),
  permission('cash.shifts.open', 'cash', ownerManagerCashier, 'sensitive'),
  permission('cash.shifts.close', 'cash', ownerManagerCashier, 'sensitive'),
  permission('cash.movements.manage', 'cash', ownerManagerCashier, 'sensitive'),
  permission('cash.movements.void', 'cash', ownerManager, 'sensitive'),
  permission('cash.day-close', 'cash', owner, 'sensitive'),

  permission('customers.view', 'customers', sales, 'sensitive'),
  permission('customers.create', 'customers', sales, 'sensitive'),
  permission('customers.edit', 'customers', ownerManagerCashier, 'sensitive'),
  permission('customers.maintenance', 'customers', ownerManager, 'sensitive'),
  permission('customers.cleanup', 'customers', owner, 'destructive'),

  permission('catalog.view', 'menu', allStaff, 'standard'),
  permission('catalog.manage', 'menu', ownerManager, 'sensitive'),
  permission('catalog.import-export', 'menu', ownerManager, 'sensitive'),

  permission('inventory.view', 'inventory', ownerManager, 'standard'),
  permission('inventory.manage', 'inventory', ownerManager, 'sensitive'),
  permission('supplies.manage', 'inventory', ownerManager, 'sensitive'),
  permission('purchasing.view', 'inventory', ownerManager, 'standard'),
  permission('purchasing.manage', 'inventory', ownerManager, 'sensitive'),

  permission('kitchen.use', 'kitchen', kitchen, 'standard'),
  permission('kitchen.status.update', 'kitchen', kitchen, 'standard'),
  permission('kitchen.pair', 'kitchen', ownerManager, 'sensitive'),
  permission('kitchen.stations.manage', 'kitchen', ownerManager, 'sensitive'),

  permission('dashboard.view', 'reports', owner, 'sensitive'),
  permission('reports.view', 'reports', ownerManager, 'sensitive'),
  permission('reports.financial.view', 'reports', owner, 'sensitive'),
  permission('reports.daily-sales.export', 'reports', owner, 'sensitive'),
  permission('reports.customer-sales.export', 'reports', owner, 'sensitive'),

  permission('staff.view', 'staff', ownerManager, 'sensitive'),
  permission('staff.operational.manage', 'staff', ownerManager, 'sensitive'),
  fixedPermission('staff.privileged.manage', 'staff', owner, 'sensitive'),

  fixedPermission('authorization.manage', 'authorization', owner, 'sensitive'),

  permission('settings.view', 'settings', allStaff, 'standard'),
  permission('settings.manage', 'settings', ownerManager, 'sensitive'),

  permission('tax-packs.view-test', 'tax', ownerManager, 'standard'),
  permission('tax-configuration.manage', 'tax', ownerManager, 'sensitive'),
  permission('tax-packs.manage', 'tax', owner, 'sensitive'),

  permission('printing.execute', 'printing', sales, 'standard'),
  permission('printers.manage', 'printing', ownerManager, 'sensitive'),
  permission('print-templates.view', 'printing', ownerManager, 'standard'),
  permission('print-templates.manage', 'printing', owner, 'sensitive'),

  permission('whatsapp.use', 'integrations', ownerManagerCashier, 'sensitive'),
  permission('whatsapp.manage', 'integrations', ownerManager, 'sensitive'),
  permission('cloud.manage', 'integrations', ownerManager, 'sensitive'),
  permission('cloud.account.manage', 'integrations', owner, 'destructive'),
  permission('google-drive.manage', 'integrations', owner, 'destructive'),
  permission('telegram.manage', 'integrations', ownerManager, 'sensitive'),

  fixedPermission('offline-mode.manage', 'system', owner, 'sensitive'),
  permission('database.manage', 'system', owner, 'destructive'),
  permission('mobile-access.manage', 'system', owner, 'sensitive'),

  permission('server-app.use', 'apps', serverApp, 'standard'),

  permission('support.use', 'support', allStaff, 'standard'),
] as const;

/**
 * A union of the literal ids, so a new definition extends it without a second list to maintain.
 * Removing a definition makes code that still names its id fail to compile.
 */
export type PermissionId = (typeof PERMISSION_DEFINITIONS)[number]['id'];
/**
 * One shape for all rows, with `id` as the whole union, so that the map can hold them under a
 * single value type.
 */
type PermissionDefinition = ReturnType<typeof permission<PermissionId>>;

/**
 * `map` keeps the order of the definitions, and lists filtered from this one keep it too.
 */
export const PERMISSION_IDS: readonly PermissionId[] = PERMISSION_DEFINITIONS.map(({ id }) => id);

/**
 * The key type is `string` and not `PermissionId`, so that text not yet checked can be looked up.
 * Ids must be unique: for a repeated id the map would keep only the later row, while
 * `PERMISSION_IDS` would list it twice. The tests notice that, because they expect 80 both for the
 * distinct ids and for the owner's list.
 */
const PERMISSION_BY_ID = new Map<string, PermissionDefinition>(
  PERMISSION_DEFINITIONS.map((definition) => [definition.id, definition]),
);

/** Exported for tests. */
export const PROTECTED_PERMISSION_IDS = PERMISSION_DEFINITIONS.filter(({ configurable }) => !configurable).map(
  ({ id }) => id,
);

/**
 * The match is exact, without trimming or change of case: `pos.use` passes, while `Pos.use`, null
 * and a number do not.
 */
export function isPermissionId(value: unknown): value is PermissionId {
  return typeof value === 'string' && PERMISSION_BY_ID.has(value);
}

/**
 * False has two meanings, an unknown id or a fixed one, so a caller that must tell them apart has
 * to ask `isPermissionId` as well. For example, `pos.use` gives true, while `authorization.manage`
 * and `pos` both give false.
 */
export function isConfigurablePermissionId(value: unknown): value is PermissionId {
  // The order matters to the compiler: the first test narrows `value` to a `PermissionId`, which
  // `includes` requires. This flag is separate from the owner-only list in `decide`, so marking a
  // permission as fixed here does not by itself make `decide` ignore an override for it.
  return isPermissionId(value) && !PROTECTED_PERMISSION_IDS.includes(value);
}

/**
 * Takes any text as the id and any value as the role, and denies whatever it does not know. For a
 * `cashier`, `bills.read` gives true and `bills.discount.apply` gives false.
 */
export function permissionDefaultAllows(permissionId: string, role: unknown): boolean {
  // An unknown id falls back to an empty list of roles, which no role can match, so the answer is
  // false and nothing is thrown.
  return hasRole(role, PERMISSION_BY_ID.get(permissionId)?.defaultRoles ?? []);
}

/** Exported for tests; the register does not call it. */
export function defaultPermissionIdsForRole(role: unknown): PermissionId[] {
  // An unknown role such as `admin` passes for no id and gets an empty list. For `chef` the result
  // has 8 ids, six from `allStaff` and two from `kitchen`.
  return PERMISSION_IDS.filter((id) => permissionDefaultAllows(id, role));
}
