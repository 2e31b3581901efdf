/**
 * SQL text for the payroll tables: paid minutes per cash session, dated rates and bonus rules,
 * attendance and payouts. Rates and bonus rules carry effective_from and have no unique constraint
 * besides the id, so a change can be added as a new row while the old one stays. Amounts are whole
 * cents; a rate may be zero, but a payout may not.
 */
export const PAYROLL_RATES = `
  CREATE TABLE IF NOT EXISTS payroll_shift_adjustments (
    cash_session_id INTEGER PRIMARY KEY REFERENCES cash_sessions(id),
    paid_minutes INTEGER NOT NULL CHECK (paid_minutes >= 0),
    note TEXT,
    updated_by TEXT NOT NULL REFERENCES users(id),
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS payroll_rate_history (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    user_id TEXT NOT NULL REFERENCES users(id),
    hourly_rate_cents INTEGER NOT NULL CHECK (hourly_rate_cents >= 0),
    sales_bps INTEGER NOT NULL CHECK (sales_bps >= 0),
    effective_from TEXT NOT NULL,
    set_by TEXT REFERENCES users(id)
  );
  CREATE INDEX IF NOT EXISTS idx_payroll_rate_history_user ON payroll_rate_history (user_id, effective_from);
  CREATE TABLE IF NOT EXISTS payroll_bonus_rules (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    rule_json TEXT NOT NULL,
    effective_from TEXT NOT NULL,
    set_by TEXT REFERENCES users(id)
  );
`;

/**
 * The unique index allows one row per user and cash session, so a second check-in during the same
 * session cannot be a new row. checked_out_at may be null, which lets a row be stored before the
 * check-out is known.
 */
export const PAYROLL_ATTENDANCE = `
  CREATE TABLE IF NOT EXISTS payroll_attendance (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    cash_session_id INTEGER NOT NULL REFERENCES cash_sessions(id),
    user_id TEXT NOT NULL REFERENCES users(id),
    checked_in_at TEXT NOT NULL,
    checked_out_at TEXT,
    created_by TEXT REFERENCES users(id),
    created_at TEXT NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS ux_payroll_attendance_session_user
    ON payroll_attendance (cash_session_id, user_id);
  CREATE INDEX IF NOT EXISTS idx_payroll_attendance_user ON payroll_attendance (user_id, checked_in_at);
`;

/**
 * The CHECK rejects zero and negative amounts, so a correction cannot be entered as a negative
 * payout. paid_by may be null, but user_id may not.
 */
export const PAYROLL_PAYOUTS = `
  CREATE TABLE IF NOT EXISTS payroll_payouts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    user_id TEXT NOT NULL REFERENCES users(id),
    start_date TEXT NOT NULL,
    end_date TEXT NOT NULL,
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    note TEXT,
    paid_at TEXT NOT NULL,
    paid_by TEXT REFERENCES users(id)
  );
  CREATE INDEX IF NOT EXISTS idx_payroll_payouts_user ON payroll_payouts (user_id, start_date);
`;
