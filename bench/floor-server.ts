/** The least that a server of this kind can cost: Express, SQLite with the register's pragmas, four inserts a request. */
import { join } from 'node:path';
import express from 'express';
import { openSqlite } from '../src/platform/sqlite.ts';

/**
 * Answers a health check, and a POST that stores the body's name and amount in four like tables.
 * Each table is created before its insert is prepared, because SQLite can only prepare a statement
 * for a table that exists.
 */
const TABLES = ['first', 'second', 'third', 'fourth'];

const db = openSqlite(join(process.argv[2] ?? '.', 'floor.db'));
db.pragma('journal_mode = WAL');
db.pragma('synchronous = NORMAL');
db.pragma('busy_timeout = 5000');
db.pragma('foreign_keys = ON');

const inserts = TABLES.map((table) => {
  db.exec(`CREATE TABLE IF NOT EXISTS ${table} (id INTEGER PRIMARY KEY, name TEXT NOT NULL, amount REAL NOT NULL)`);
  return db.prepare(`INSERT INTO ${table} (name, amount) VALUES (@name, @amount)`);
});
/**
 * The four inserts share one commit, and if one fails the others are undone.
 */
const store = db.transaction((row: object) => inserts.map((insert) => insert.run(row).lastInsertRowid));

const app = express();
app.use(express.json());
app.get('/api/health', (_req, res) => void res.json({ status: 'ok' }));
app.post('/rows', (req, res) => void res.status(201).json({ ids: store(req.body) }));

/**
 * Port 0 lets the system pick a free port, so a caller learns the port from the printed line.
 */
const server = app.listen(0, '127.0.0.1', () => {
  const address = server.address();
  if (typeof address === 'object') console.log(`HTTP server running on http://localhost:${address?.port}`);
});
