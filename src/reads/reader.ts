/**
 * The entry point of a reader process. Each read has a read-only connection and one transaction of its own, so between
 * reads the process holds nothing of the database. It ends by itself when the register is gone.
 */
import { closeSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { closeDatabase } from '../db/connection.ts';
import { openSnapshot } from '../db/snapshot.ts';
import { divertLog } from '../platform/log.ts';
import { useShiftBills } from '../shop/drawer/shift-ownership.ts';
import { LONG_READS } from './catalogue.ts';
import { packFailure, type Read, type ReaderCommand, type ReaderMessage } from './protocol.ts';

const CHARACTERS_PER_WRITE = 64 * 1024;

const send = (message: ReaderMessage) => process.send?.(message);

divertLog((level, text) => send({ kind: 'log', level, text }));

process.on('message', async (command: ReaderCommand) => {
  try {
    send({ kind: 'done', value: await obey(command) });
  } catch (error) {
    closeDatabase();
    send({ kind: 'failed', failure: packFailure(error) });
  }
});

async function obey(command: ReaderCommand): Promise<unknown> {
  if (command.kind === 'begin') return openSnapshot(command.databasePath);
  // The read sees the data of one moment, so its clock stands still at the register's time of that moment.
  Date.now = () => command.time;
  useShiftBills(command.openShift);
  const value = await run(command.read);
  closeDatabase();
  return value;
}

function run({ name, args, filePath }: Read): unknown {
  const result = Reflect.apply(LONG_READS[name], undefined, args);
  return filePath ? writeText(filePath, result) : result;
}

function writeText(path: string, pieces: Iterable<string>): void {
  const file = openSync(path, 'r+');
  try {
    // Both processes have the file open now. Without a name it cannot be left behind, however they end.
    rmSync(path);
    let pending = '';
    for (const piece of pieces) {
      pending += piece;
      if (pending.length < CHARACTERS_PER_WRITE) continue;
      writeFileSync(file, pending);
      pending = '';
    }
    writeFileSync(file, pending);
  } finally {
    closeSync(file);
  }
}
