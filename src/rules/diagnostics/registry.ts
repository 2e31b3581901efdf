/*
 * Lists every failure that can be recorded, keyed by the place where it was caught, with the
 * outcomes and facts allowed there. Small builders make the rows, so that rejections, completion
 * failures and print failures each share one stage and one set of outcomes. The type of capture
 * points is derived from the keys of the table, and the exported list is made by joining each key
 * to its row. Other code looks rows up in that list and treats whatever is not in it as invalid,
 * so a change to a row changes what is accepted, not only what is described.
 */
import * as values from './fact-values.ts';

/** How much of a failed operation's change was applied. */
export type Outcome = 'not_applied' | 'applied' | 'partial' | 'unknown';

/**
 * A closed list, so a misspelled stage in a row does not compile. The stage belongs to the row and
 * is not taken from the caller: serializing copies it from the registry, and a report that states
 * another stage is not passed on.
 */
type Stage =
  | 'validation'
  | 'persistence'
  | 'completion'
  | 'authorization'
  | 'printing'
  | 'handling'
  | 'import'
  | 'recovery'
  | 'submission'
  | 'local_storage'
  | 'cleanup'
  | 'retry_state'
  | 'initialization'
  | 'runtime'
  | 'verification'
  | 'download'
  | 'installation'
  | 'activation'
  | 'delivery';

/**
 * The type field decides which other fields exist: a list of values for an enum, two bounds for an
 * integer. The only value for required is true, so an optional fact simply lacks the field. A rule
 * is met by an exact listed text or by a whole number from min to max, both included.
 */
export type FactRule = { readonly required?: true } & (
  | { readonly type: 'enum'; readonly values: readonly string[] }
  | { readonly type: 'integer'; readonly min: number; readonly max: number }
);

/**
 * Keyed by the name of the fact. The keys are also the complete list of permitted names: a single
 * fact without a rule here makes the whole record null, whereas an optional fact may be missing.
 */
type FactRules = Readonly<Record<string, FactRule>>;

/**
 * One row of the registry. A stored failure carries the same fields, except that the list of
 * outcomes becomes the single outcome that occurred and the rules for facts become the facts
 * themselves.
 */
export interface OperationFailureDefinition {
  /**
   * Unique, because it is the key of the row in the table, and the only field by which a row is
   * looked up. The others follow from it.
   */
  readonly capture_point: CapturePoint;
  /**
   * Not unique: persistence.failed stands in many rows and printer.timeout in three. Only together
   * with the operation or the capture point does it say what went wrong.
   */
  readonly reason_code: string;
  /**
   * Several rows share an operation. For order.create there are rows for validation, persistence,
   * completion and for the till's own recovery and storage.
   */
  readonly operation: string;
  readonly stage: Stage;
  /**
   * Tells a refusal that the rules foresee, such as a duplicate phone number, from a fault, such
   * as a change that could not be stored.
   */
  readonly classification: 'expected_rejection' | 'unexpected_failure';
  /**
   * At least one is needed, or no report could ever match the row. An outcome outside this list
   * makes the record null: payment.create.validation allows only not_applied, so a report of
   * applied is dropped.
   */
  readonly outcomes: readonly Outcome[];
  /**
   * The rules and not the values. An empty record means that the row takes no facts at all, not
   * that any fact is welcome.
   */
  readonly facts: FactRules;
}

/**
 * One object shared by all rows without facts, so it must never be changed in place: a rule added
 * to it would appear in each of them. It is also the default of the builders below.
 */
const NO_FACTS: FactRules = {};

/**
 * Optional means that the fact may be missing, not that it may be wrong. A refused payment without
 * a display_code is recorded with empty facts, while one with an unlisted code is dropped, unless
 * that code is among those known only to the till.
 */
const optional = (allowed: readonly string[]): FactRule => ({ type: 'enum', values: allowed });
/**
 * Adds the flag to the optional rule, so the two differ in nothing else. Use it where a record
 * would be useless without the fact: a catalogue import that states failed_count but not
 * changed_count is dropped in the same way.
 */
const required = (allowed: readonly string[]): FactRule => ({ ...optional(allowed), required: true });
/**
 * Has no optional form, so each count in a row must be stated. The bounds are inclusive: count(1,
 * 10000) accepts 10000, while 10001 and the text '1' make the whole record null. A lower bound of
 * 1, as for failed_count, means that a report of zero failures is no failure.
 */
const count = (min: number, max: number): FactRule => ({ type: 'integer', min, max, required: true });

/**
 * The base of all rows; the other builders call it and narrow its arguments. The result has no
 * capture_point, because that is the key of the row in the table and is added when the list is
 * built. Leaving it out here also lets the type of capture points be derived from the table
 * without referring to itself.
 */
function failure(reason_code: string, operation: string, stage: Stage, outcomes: Outcome[], facts = NO_FACTS) {
  // Without the const assertion the classification would widen to string and no longer fit the two
  // values that a definition allows.
  return { reason_code, operation, stage, classification: 'unexpected_failure' as const, outcomes, facts };
}

/**
 * Turns a failure into a foreseen refusal and leaves the rest alone. It is called directly for the
 * two rows whose stage is not validation: the changed owner state, at recovery, and the rejected
 * import rows, at import.
 */
function expected(entry: ReturnType<typeof failure>) {
  // The classification must come after the spread, since the later of two equal keys wins; the
  // other way round, the entry would stay an unexpected failure.
  return { ...entry, classification: 'expected_rejection' as const };
}

/**
 * For input refused before anything was changed, which is why callers cannot choose the stage or
 * the outcome. A refusal that may leave part of the work done needs expected with its own
 * outcomes, as the import rows with not_applied and partial show.
 */
function rejection(reasonCode: string, operation: string, facts = NO_FACTS) {
  return expected(failure(reasonCode, operation, 'validation', ['not_applied'], facts));
}

/**
 * For a step that fails after the change was stored. The only outcome is applied, so a report that
 * calls it unknown is dropped, and nobody reading the record can take the change for lost. The
 * same operation needs a persistence row for failures before that point.
 */
function completion(operation: string) {
  return failure('operation.completion_failed', operation, 'completion', ['applied']);
}

/**
 * Each kind of print has a row for the queue and one for the timeout, made here with the same
 * facts. The outcome applied is not allowed.
 */
function printing(reasonCode: string, kind: string) {
  // The list for kind holds a single value, so the fact must repeat the kind that the row stands
  // for: a receipt row with the kind kot gives no record. Class and connection are optional,
  // because a failure may be caught before either is known.
  return failure(reasonCode, 'printer.print', 'printing', ['not_applied', 'partial', 'unknown'], {
    failure_class: optional(values.PRINT_FAILURE_CLASSES),
    connection_type: optional(values.PRINT_CONNECTION_TYPES),
    kind: required([kind]),
  });
}

/** The receiver of the reports knows the same vocabulary: a row or value added here must be added there too. */
// biome-ignore format: one row a line
const ENTRIES = {
  // The API refused a request.
  'hb.backend.addon_group.input_validation': rejection('addon_group.input_rejected', 'addon_group.manage'),
  'hb.backend.addon_group.selection_bounds': rejection('addon_group.selection_bounds_invalid', 'addon_group.manage'),
  'hb.backend.authorization.administration_guard': rejection('authorization.administration_invariant', 'authorization.manage'),
  'hb.backend.authorization.input_validation': rejection('authorization.input_rejected', 'authorization.manage', { validation_code: required(values.AUTHORIZATION_INPUT_CODES) }),
  'hb.backend.authorization.revision_conflict': rejection('authorization.revision_conflict', 'authorization.manage'),
  'hb.backend.authorization.self_lockout_guard': rejection('authorization.self_lockout_prevented', 'authorization.manage'),
  'hb.backend.bill.charge.validation': rejection('bill.charge_rejected', 'bill.charge.update', { display_code: optional(values.BILL_CHARGE_DISPLAY_CODES) }),
  'hb.backend.bill.discount.validation': rejection('discount.rejected', 'bill.discount', { display_code: optional(values.DISCOUNT_DISPLAY_CODES) }),
  'hb.backend.bill.generate.validation': rejection('bill.order_unavailable', 'bill.generate'),
  'hb.backend.cash.day.close.validation': rejection('cash.day_close_rejected', 'cash.day.close', { display_code: optional(values.CASH_DAY_CLOSE_DISPLAY_CODES) }),
  'hb.backend.cash.movement.create.validation': rejection('cash.movement_rejected', 'cash.movement.create', { display_code: optional(values.CASH_MOVEMENT_CREATE_DISPLAY_CODES) }),
  'hb.backend.cash.movement.void.validation': rejection('cash.movement_rejected', 'cash.movement.void', { display_code: optional(values.CASH_MOVEMENT_VOID_DISPLAY_CODES) }),
  'hb.backend.cash.session.close.validation': rejection('cash.session_rejected', 'cash.session.close', { display_code: optional(values.CASH_SESSION_CLOSE_DISPLAY_CODES) }),
  'hb.backend.cash.session.open.validation': rejection('cash.session_rejected', 'cash.session.open', { display_code: optional(values.CASH_SESSION_OPEN_DISPLAY_CODES) }),
  'hb.backend.category.delete.action_rejected': rejection('category.delete_rejected', 'category.manage', { validation_code: required(values.CATEGORY_DELETE_CODES) }),
  'hb.backend.category.parent_cycle': rejection('category.parent_cycle', 'category.manage'),
  'hb.backend.category.parent_reference_invalid': rejection('category.parent_reference_invalid', 'category.manage'),
  'hb.backend.category.save.validation': rejection('category.input_rejected', 'category.manage', { validation_code: required(values.CATEGORY_VALIDATION_CODES) }),
  'hb.backend.customer.create.validation': rejection('customer.input_rejected', 'customer.manage', { validation_code: required(values.CUSTOMER_VALIDATION_CODES) }),
  'hb.backend.customer.duplicate_phone': rejection('customer.duplicate_phone', 'customer.manage'),
  'hb.backend.customer.list.pagination_invalid': rejection('customer.query_rejected', 'customer.manage'),
  'hb.backend.customer.update.validation': rejection('customer.input_rejected', 'customer.manage', { validation_code: required(values.CUSTOMER_VALIDATION_CODES) }),
  'hb.backend.inventory.movement_query.invalid': rejection('inventory.query_rejected', 'inventory.manage'),
  'hb.backend.kds.item.status.validation': rejection('kds.status_rejected', 'kds.item.status.update', { display_code: optional(values.KDS_ITEM_STATUS_DISPLAY_CODES) }),
  'hb.backend.menu_csv.import.invalid_input': rejection('catalog_import.invalid_input', 'catalog.import'),
  'hb.backend.order.append.validation': rejection('validation.rejected', 'order.append'),
  'hb.backend.order.create.other_validation': rejection('validation.rejected', 'order.create'),
  'hb.backend.order.create.quantity_validation': rejection('order.quantity_invalid', 'order.create'),
  'hb.backend.order.create.stock_validation': rejection('order.stock_insufficient', 'order.create'),
  'hb.backend.order.discount.validation': rejection('discount.rejected', 'order.discount', { display_code: optional(values.DISCOUNT_DISPLAY_CODES) }),
  'hb.backend.payment.create.validation': rejection('payment.invalid', 'payment.create', { display_code: optional(values.PAYMENT_DISPLAY_CODES) }),
  'hb.backend.payment.refund.validation': rejection('refund.rejected', 'payment.refund', { display_code: optional(values.REFUND_DISPLAY_CODES) }),
  'hb.backend.product.create.validation': rejection('product.input_rejected', 'product.manage', { validation_code: required(values.PRODUCT_VALIDATION_CODES) }),
  'hb.backend.product.delete.inventory_target': rejection('product.delete_blocked', 'product.manage'),
  'hb.backend.product.stock.validation': rejection('product.stock_input_rejected', 'product.manage', { validation_code: required(values.PRODUCT_STOCK_VALIDATION_CODES) }),
  'hb.backend.product.update.validation': rejection('product.input_rejected', 'product.manage', { validation_code: required(values.PRODUCT_VALIDATION_CODES) }),
  'hb.backend.recipe.save.invalid_component': rejection('recipe.component_invalid', 'recipe.manage', { validation_code: required(values.RECIPE_VALIDATION_CODES) }),
  'hb.backend.reports.date_range.invalid': rejection('reports.date_range_invalid', 'report.generate', { validation_code: required(values.REPORT_RANGE_CODES) }),
  'hb.backend.reports.financial_summary.date_range': rejection('reports.date_range_invalid', 'report.generate'),
  'hb.backend.staff.administration_access_guard': rejection('staff.administration_invariant', 'staff.manage'),
  'hb.backend.staff.create.validation': rejection('staff.input_rejected', 'staff.manage', { validation_code: required(values.STAFF_CREATE_VALIDATION_CODES) }),
  'hb.backend.staff.duplicate_email': rejection('staff.email_conflict', 'staff.manage'),
  'hb.backend.staff.target_access_denied': rejection('permission.denied', 'staff.manage', { action: required(values.STAFF_TARGET_ACTIONS) }),
  'hb.backend.staff.update.duplicate_email': rejection('staff.email_conflict', 'staff.manage'),
  'hb.backend.staff.update.validation': rejection('staff.input_rejected', 'staff.manage', { validation_code: required(values.STAFF_UPDATE_VALIDATION_CODES) }),
  'hb.backend.supply.delete.recipe_linked': rejection('supply.delete_blocked', 'supplies.manage'),
  'hb.backend.supply.movement_query.invalid': rejection('supply.query_rejected', 'supplies.manage'),
  'hb.backend.supply.validation': rejection('supply.input_rejected', 'supplies.manage', { validation_code: required(values.SUPPLY_VALIDATION_CODES) }),

  // The API could not store a change.
  'hb.backend.bill.charge.persistence': failure('persistence.failed', 'bill.charge.update', 'persistence', ['not_applied', 'unknown']),
  'hb.backend.bill.discount.persistence': failure('persistence.failed', 'bill.discount', 'persistence', ['not_applied']),
  'hb.backend.bill.generate.failure': failure('persistence.failed', 'bill.generate', 'persistence', ['not_applied', 'partial', 'unknown']),
  'hb.backend.cash.day.close.persistence': failure('persistence.failed', 'cash.day.close', 'persistence', ['not_applied', 'unknown']),
  'hb.backend.cash.movement.create.persistence': failure('persistence.failed', 'cash.movement.create', 'persistence', ['not_applied', 'unknown']),
  'hb.backend.cash.movement.void.persistence': failure('persistence.failed', 'cash.movement.void', 'persistence', ['not_applied', 'unknown']),
  'hb.backend.cash.session.close.persistence': failure('persistence.failed', 'cash.session.close', 'persistence', ['not_applied', 'unknown']),
  'hb.backend.cash.session.open.persistence': failure('persistence.failed', 'cash.session.open', 'persistence', ['not_applied', 'unknown']),
  'hb.backend.kds.item.status.persistence': failure('persistence.failed', 'kds.item.status.update', 'persistence', ['not_applied', 'unknown']),
  'hb.backend.order.append.persistence': failure('persistence.failed', 'order.append', 'persistence', ['not_applied']),
  'hb.backend.order.create.persistence': failure('persistence.failed', 'order.create', 'persistence', ['not_applied', 'partial', 'unknown']),
  'hb.backend.order.create.server_error': failure('server.internal_error', 'order.create', 'persistence', ['not_applied', 'partial', 'unknown']),
  'hb.backend.order.discount.persistence': failure('persistence.failed', 'order.discount', 'persistence', ['not_applied']),
  'hb.backend.payment.create.persistence': failure('persistence.failed', 'payment.create', 'persistence', ['not_applied', 'partial', 'unknown']),
  'hb.backend.payment.refund.persistence': failure('persistence.failed', 'payment.refund', 'persistence', ['not_applied', 'unknown']),

  // The change was stored and a later step failed.
  'hb.backend.bill.charge.completion': completion('bill.charge.update'),
  'hb.backend.bill.discount.completion': completion('bill.discount'),
  'hb.backend.bill.generate.completion': completion('bill.generate'),
  'hb.backend.cash.day.close.completion': completion('cash.day.close'),
  'hb.backend.cash.movement.create.completion': completion('cash.movement.create'),
  'hb.backend.cash.movement.void.completion': completion('cash.movement.void'),
  'hb.backend.cash.session.close.completion': completion('cash.session.close'),
  'hb.backend.cash.session.open.completion': completion('cash.session.open'),
  'hb.backend.kds.item.status.completion': completion('kds.item.status.update'),
  'hb.backend.order.append.completion': completion('order.append'),
  'hb.backend.order.create.completion': completion('order.create'),
  'hb.backend.order.discount.completion': completion('order.discount'),
  'hb.backend.payment.create.completion': completion('payment.create'),
  'hb.backend.payment.refund.completion': completion('payment.refund'),

  // Printing.
  'hb.backend.printer.receipt.queue': printing('printer.queue_failed', 'receipt'),
  'hb.backend.printer.receipt.timeout': printing('printer.timeout', 'receipt'),
  'hb.backend.printer.kot.queue': printing('printer.queue_failed', 'kot'),
  'hb.backend.printer.kot.timeout': printing('printer.timeout', 'kot'),
  'hb.backend.printer.delivery_slip.queue': printing('printer.queue_failed', 'delivery_slip'),
  'hb.backend.printer.delivery_slip.timeout': printing('printer.timeout', 'delivery_slip'),

  // Tax packs. Known to the receiver; nothing here reports them.
  'hb.backend.tax.catalog_missing': failure('tax.catalog_missing', 'tax.pack', 'verification', ['not_applied']),
  'hb.backend.tax.download': failure('tax.download_failed', 'tax.pack', 'download', ['not_applied', 'unknown']),
  'hb.backend.tax.signature': failure('tax.signature_invalid', 'tax.pack', 'verification', ['not_applied']),
  'hb.backend.tax.install': failure('tax.install_failed', 'tax.pack', 'installation', ['not_applied', 'partial']),
  'hb.backend.tax.activation': failure('tax.activation_failed', 'tax.pack', 'activation', ['not_applied', 'partial']),

  // The rest of the API.
  'hb.backend.kds.item.status.authorization_state': failure('kds.permissions_unavailable', 'kds.item.status.update', 'authorization', ['not_applied']),
  'hb.backend.auth.recovery.owner_state_changed': expected(failure('auth.owner_state_changed', 'auth.session', 'recovery', ['not_applied'])),
  'hb.backend.menu_csv.import.row_rejections': expected(failure('catalog_import.rows_rejected', 'catalog.import', 'import', ['not_applied', 'partial'], { failed_count: count(1, 10000), changed_count: count(0, 10000) })),
  'hb.backend.http.unhandled': failure('server.unhandled_error', 'api.request', 'handling', ['unknown']),

  // The till's screens, reported through the diagnostics API.
  'hb.client.bill.generate.retry_state_update': failure('bill.retry_state_failed', 'bill.generate', 'retry_state', ['applied']),
  'hb.client.order.create.retry_state_update': failure('order.retry_state_failed', 'order.create', 'retry_state', ['applied']),
  'hb.client.payment.create.retry_state_update': failure('payment.retry_state_failed', 'payment.create', 'retry_state', ['applied']),
  'hb.frontend.pos.order.append.recovery': failure('request.outcome_unknown', 'order.append', 'recovery', ['unknown']),
  'hb.frontend.pos.order.append.retry_cleanup': failure('storage.retry_state_cleanup_failed', 'order.append', 'cleanup', ['applied']),
  'hb.frontend.pos.order.append.retry_storage': failure('storage.retry_state_unavailable', 'order.append', 'local_storage', ['not_applied']),
  'hb.frontend.pos.order.append.transport': failure('request.transport_failed', 'order.append', 'submission', ['unknown'], { failure_class: optional(values.NETWORK_FAILURE_CLASSES) }),
  'hb.frontend.pos.order.create.held_cleanup': failure('order.held_state.cleanup_failed', 'order.create', 'cleanup', ['applied']),
  'hb.frontend.pos.order.create.recovery': failure('request.outcome_unknown', 'order.create', 'recovery', ['unknown']),
  'hb.frontend.pos.order.create.retry_cleanup': failure('storage.retry_state_cleanup_failed', 'order.create', 'cleanup', ['applied']),
  'hb.frontend.pos.order.create.retry_storage': failure('storage.retry_state_unavailable', 'order.create', 'local_storage', ['not_applied']),
  'hb.frontend.pos.order.create.transport': failure('request.transport_failed', 'order.create', 'submission', ['unknown'], { failure_class: optional(values.NETWORK_FAILURE_CLASSES) }),
  'hb.frontend.pos.payment.create.held_cleanup': failure('order.held_state.cleanup_failed', 'payment.create', 'cleanup', ['applied']),
  'hb.frontend.pos.payment.create.recovery': failure('request.outcome_unknown', 'payment.create', 'recovery', ['unknown']),
  'hb.frontend.pos.payment.create.retry_cleanup': failure('storage.retry_state_cleanup_failed', 'payment.create', 'cleanup', ['applied']),
  'hb.frontend.pos.payment.create.retry_storage': failure('storage.retry_state_unavailable', 'payment.create', 'local_storage', ['not_applied']),
  'hb.frontend.pos.payment.create.transport': failure('request.transport_failed', 'payment.create', 'submission', ['unknown'], { failure_class: optional(values.NETWORK_FAILURE_CLASSES) }),

  // The desktop shell.
  'hb.desktop.startup.failure': failure('app.startup_failed', 'app.startup', 'initialization', ['not_applied']),
  'hb.desktop.main.uncaught': failure('app.main_process_failed', 'app.main_process', 'runtime', ['unknown']),
  'hb.desktop.main.unhandled_rejection': failure('app.main_process_rejected', 'app.main_process', 'runtime', ['unknown']),
  'hb.desktop.renderer.process_gone': failure('app.renderer_process_failed', 'app.renderer', 'runtime', ['unknown']),
  'hb.desktop.renderer.exception': failure('app.renderer_error', 'app.renderer', 'runtime', ['unknown']),
  'hb.desktop.child.process_gone': failure('app.child_process_failed', 'app.child_process', 'runtime', ['unknown']),
  'hb.desktop.runtime.relaunch_exhausted': failure('app.runtime_relaunch_exhausted', 'app.runtime', 'recovery', ['unknown']),

  // Reports that were lost on the way.
  'hb.diagnostics.delivery.queue_gap': failure('diagnostics.delivery_gap', 'diagnostics.delivery', 'delivery', ['partial'], { gap_count: count(1, 100_000), gap_reason: required(values.DIAGNOSTICS_GAP_REASONS) }),
};

/** Where a failure was caught. */
export type CapturePoint = keyof typeof ENTRIES;

/**
 * Each name that comes from the table passes this test. It is there for the type: Object.keys
 * gives plain strings, and the guard narrows them to capture points, so that the lookup below
 * compiles without a cast.
 */
const isCapturePoint = (name: string): name is CapturePoint => Object.hasOwn(ENTRIES, name);

/**
 * Joins each key to its row, as in {capture_point: 'hb.backend.http.unhandled', reason_code:
 * 'server.unhandled_error'} and so on, in the order of the table. The capture points open to
 * clients are filtered from this list by their prefix, so a new row under hb.frontend. or
 * hb.client. can be claimed by a client at once, while one under hb.backend. cannot.
 */
export const OPERATION_FAILURE_REGISTRY: readonly OperationFailureDefinition[] = Object.keys(ENTRIES)
  .filter(isCapturePoint)
  .map((capture_point) => ({ capture_point, ...ENTRIES[capture_point] }));
