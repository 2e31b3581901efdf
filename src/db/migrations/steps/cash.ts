// Writers recognise a lost race by the names of the unique indexes here.

export const CASH_CLOSURES = `
  CREATE TABLE IF NOT EXISTS cash_closures (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    scope TEXT NOT NULL DEFAULT 'day' CHECK (scope IN ('day', 'session')),
    business_date TEXT NOT NULL CHECK (business_date GLOB '[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]'),
    period_start TEXT NOT NULL,
    period_end TEXT NOT NULL,
    opening_float_cents INTEGER NOT NULL DEFAULT 0 CHECK (opening_float_cents >= 0),
    expected_cash_cents INTEGER NOT NULL,
    counted_cash_cents INTEGER NOT NULL CHECK (counted_cash_cents >= 0),
    variance_cents INTEGER NOT NULL,
    gross_collected_cents INTEGER NOT NULL,
    refunded_cents INTEGER NOT NULL,
    net_collected_cents INTEGER NOT NULL,
    bill_count INTEGER NOT NULL,
    refund_count INTEGER NOT NULL,
    payment_methods_json TEXT NOT NULL DEFAULT '[]',
    staff_sales_json TEXT NOT NULL DEFAULT '[]',
    tax_components_json TEXT NOT NULL DEFAULT '[]',
    z_number INTEGER UNIQUE NOT NULL,
    closed_by TEXT NOT NULL REFERENCES users(id),
    notes TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE UNIQUE INDEX IF NOT EXISTS cash_closures_one_day ON cash_closures (business_date)
    WHERE scope = 'day';
`;

/**
 * The amount can be zero but not negative, so the direction of the cash comes from movement_type
 * and not from a sign. The partial unique index allows one opening float per business_date that is
 * not voided. A float of 10000 blocks a second one for that day; once its voided_at is set, the
 * row leaves the index and a float of 12000 can be inserted beside it. The GLOB checks only the
 * digit pattern, so a month of 13 would pass.
 */
export const CASH_DRAWER_MOVEMENTS = `
  CREATE TABLE IF NOT EXISTS cash_drawer_movements (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    business_date TEXT NOT NULL CHECK (business_date GLOB '[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]'),
    movement_type TEXT NOT NULL CHECK (movement_type IN ('opening_float', 'pay_in', 'pay_out', 'safe_drop')),
    amount_cents INTEGER NOT NULL CHECK (amount_cents >= 0),
    reason TEXT,
    created_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    voided_at TEXT,
    voided_by TEXT REFERENCES users(id),
    void_reason TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_cash_drawer_movements_date ON cash_drawer_movements (business_date, created_at);
  CREATE UNIQUE INDEX IF NOT EXISTS cash_drawer_one_opening_float ON cash_drawer_movements (business_date)
    WHERE movement_type = 'opening_float' AND voided_at IS NULL;
`;

/**
 * The unique index covers only rows whose status is 'open', so all its entries share one value and
 * the whole table can hold a single open session, whoever opened it. With session 1 open,
 * inserting session 2 fails until session 1 becomes 'closed'; closed rows are outside the index
 * and can pile up freely. An insert that omits status takes the default 'open' and so competes for
 * the same slot.
 */
export const CASH_SESSIONS = `
  CREATE TABLE IF NOT EXISTS cash_sessions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    opened_by TEXT NOT NULL REFERENCES users(id),
    opened_by_name TEXT NOT NULL DEFAULT '',
    opened_at TEXT NOT NULL,
    opening_float_cents INTEGER NOT NULL DEFAULT 0 CHECK (opening_float_cents >= 0),
    status TEXT NOT NULL DEFAULT 'open' CHECK (status IN ('open', 'closed')),
    closed_at TEXT,
    closed_by TEXT REFERENCES users(id),
    closure_id INTEGER REFERENCES cash_closures(id)
  );
  CREATE UNIQUE INDEX IF NOT EXISTS cash_sessions_one_open ON cash_sessions (status)
    WHERE status = 'open';
`;

/**
 * Both tables must already have cash_session_id when this runs. The CREATE TABLE text for
 * cash_drawer_movements above does not include that column, and IF NOT EXISTS skips only an index
 * that already exists, so a missing column still makes the statement fail. Neither index is
 * unique, because one session can have many movements and refunds.
 */
export const CASH_SESSION_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_cash_drawer_movements_session ON cash_drawer_movements (cash_session_id);
  CREATE INDEX IF NOT EXISTS idx_refunds_session ON refunds (cash_session_id);
`;

/**
 * Payments are strictly positive, so a reversal is a second row that names the first in
 * reversal_of and must give a reason. A payment of 500 and its reversal of 500 add up to 1000 in a
 * plain SUM, so a net total has to subtract reversals. The partial unique indexes let a payment be
 * reversed once, an expense be replaced once and a drawer movement belong to one payment. A
 * deactivated category still occupies its name_key. In expense_mutations the key is unique per
 * user, so two users may use the same idempotency_key.
 */
export const EXPENSES = `
  CREATE TABLE IF NOT EXISTS expense_categories (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    name_key TEXT NOT NULL,
    is_active INTEGER NOT NULL DEFAULT 1 CHECK (is_active IN (0, 1)),
    created_by TEXT NOT NULL REFERENCES users(id),
    updated_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_expense_categories_name_key ON expense_categories (name_key);
  CREATE TABLE IF NOT EXISTS expenses (
    id TEXT PRIMARY KEY,
    category_id TEXT NOT NULL REFERENCES expense_categories(id),
    category_name TEXT NOT NULL,
    description TEXT NOT NULL,
    payee TEXT,
    notes TEXT,
    amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
    currency_code TEXT NOT NULL CHECK (length(currency_code) = 3),
    incurred_on TEXT NOT NULL CHECK (incurred_on GLOB '[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]'),
    created_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL,
    replaces_expense_id TEXT REFERENCES expenses(id),
    voided_at TEXT,
    voided_by TEXT REFERENCES users(id),
    void_reason TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_expenses_replaces_unique ON expenses (replaces_expense_id)
    WHERE replaces_expense_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS idx_expenses_incurred ON expenses (incurred_on, id);
  CREATE INDEX IF NOT EXISTS idx_expenses_category ON expenses (category_id, incurred_on, id);
  CREATE TABLE IF NOT EXISTS expense_payments (
    id TEXT PRIMARY KEY,
    expense_id TEXT NOT NULL REFERENCES expenses(id),
    amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
    method TEXT NOT NULL CHECK (method IN ('cash', 'card', 'bank_transfer', 'other')),
    business_date TEXT NOT NULL CHECK (business_date GLOB '[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]'),
    reversal_of TEXT REFERENCES expense_payments(id),
    reason TEXT,
    cash_movement_id INTEGER REFERENCES cash_drawer_movements(id),
    created_by TEXT NOT NULL REFERENCES users(id),
    created_at TEXT NOT NULL,
    CHECK ((reversal_of IS NULL AND reason IS NULL) OR (reversal_of IS NOT NULL AND reason IS NOT NULL))
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_expense_payments_reversal_unique ON expense_payments (reversal_of)
    WHERE reversal_of IS NOT NULL;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_expense_payments_cash_movement ON expense_payments (cash_movement_id)
    WHERE cash_movement_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS idx_expense_payments_expense ON expense_payments (expense_id, created_at, id);
  CREATE TABLE IF NOT EXISTS expense_mutations (
    actor_user_id TEXT NOT NULL REFERENCES users(id),
    idempotency_key TEXT NOT NULL,
    operation TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    request_hash TEXT NOT NULL,
    response_json TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (actor_user_id, idempotency_key)
  );
`;
