import type { Database } from 'better-sqlite3';
import { errorMessage } from '../../rules/errors.ts';
import { getDatabase } from '../connection.ts';
import { LATEST_SCHEMA_VERSION } from '../migrations/registry.ts';
import { registerSettingsRevisionTriggers } from '../settings/revision-triggers.ts';
import { isSafeIdentifier } from '../tables.ts';
import { diffSchemas, type Finding } from './findings.ts';
import { readIdealSchema } from './reference.ts';
import { type SchemaSnapshot, snapshotSchema } from './snapshot.ts';

export interface HealthReport {
  generatedAt: string;
  liveSchemaVersion: number;
  idealSchemaVersion: number;
  findings: Finding[];
  summary: { safeCount: number; manualReviewCount: number };
}

export interface FixResult {
  applied: string[];
  skipped: string[];
  errors: { id: string; error: string }[];
}

/** When one pass creates a table, only the next pass finds its missing indexes and triggers. */
const MAX_FIX_PASSES = 3;

/** Built on first use. The migrations cannot change while the process runs. */
let idealSnapshot: SchemaSnapshot | undefined;

/** Compares a database's schema with the one that this build's migrations produce. Changes nothing. */
export function runHealthCheck(db: Database = getDatabase()): HealthReport {
  const live = snapshotSchema(db);
  idealSnapshot ??= readIdealSchema(LATEST_SCHEMA_VERSION, snapshotSchema);
  const findings = diffSchemas(live, idealSnapshot);
  const safeCount = findings.filter(({ risk }) => risk === 'safe').length;
  return {
    generatedAt: new Date().toISOString(),
    liveSchemaVersion: live.schemaVersion,
    idealSchemaVersion: idealSnapshot.schemaVersion,
    findings,
    summary: { safeCount, manualReviewCount: findings.length - safeCount },
  };
}

/**
 * Adds what is missing, all of it or none, and never drops or rewrites anything. A caller may choose among the findings
 * but supplies no SQL: the statements come from a check that is made here.
 */
export function applySafeFixes(findingIds?: readonly string[], db: Database = getDatabase()): FixResult {
  const result: FixResult = { applied: [], skipped: [], errors: [] };
  const attempted = new Set<string>();
  const outstanding = () =>
    runHealthCheck(db).findings.filter(
      ({ id, risk, autoApplicable }) =>
        autoApplicable && risk === 'safe' && !attempted.has(id) && (findingIds?.includes(id) ?? true),
    );

  let targets = outstanding();
  if (targets.length === 0) return result;

  try {
    db.exec('BEGIN IMMEDIATE');
    for (let passes = findingIds ? 1 : MAX_FIX_PASSES; passes > 0 && targets.length > 0; passes--) {
      for (const finding of targets) {
        attempted.add(finding.id);
        applyFix(db, finding, result);
      }
      targets = result.errors.length === 0 ? outstanding() : [];
    }
    if (result.errors.length === 0) db.exec('COMMIT');
  } catch (error) {
    result.errors.push({ id: 'transaction', error: errorMessage(error) });
  }

  if (result.errors.length > 0) {
    rollBack(db);
    return { ...result, applied: [] };
  }
  // A table that was dropped took its revision triggers with it.
  if (result.applied.length > 0) registerSettingsRevisionTriggers(db);
  return result;
}

function applyFix(db: Database, { id, table, column, index, trigger, suggestedDdl }: Finding, result: FixResult): void {
  const namesAreSafe = [table, column, index, trigger].every((name) => name === undefined || isSafeIdentifier(name));
  if (!namesAreSafe || !suggestedDdl) {
    result.skipped.push(id);
    return;
  }
  try {
    db.exec(suggestedDdl);
    result.applied.push(id);
  } catch (error) {
    result.errors.push({ id, error: errorMessage(error) });
  }
}

function rollBack(db: Database): void {
  try {
    db.exec('ROLLBACK');
  } catch {
    // The transaction never began, or SQLite has rolled it back already.
  }
}
