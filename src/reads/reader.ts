/**
 * The entry point of a reader process. Each read has a read-only connection and one transaction of its own, so between
 * reads the process holds nothing of the database.
 */
import { Worker } from 'node:worker_threads';
import { closeDatabase } from '../db/connection.ts';
import { openSnapshot } from '../db/snapshot.ts';
import { divertLog } from '../platform/log.ts';
import { useShiftBills } from '../shop/drawer/shift-ownership.ts';
import { LONG_READS } from './catalogue.ts';
import { packFailure, type Read, type ReaderCommand, type ReaderMessage } from './protocol.ts';
import { writeText } from './text-file.ts';

/** A read keeps this thread busy, so another one ends the process when the register has been killed. */
const WATCH_REGISTER = `setInterval(() => process.ppid === ${process.ppid} || process.kill(process.pid, 'SIGKILL'), 200)`;
new Worker(WATCH_REGISTER, { eval: true, execArgv: [] }).unref();

/** Sending fails only when the register is gone, and then there is nobody to tell. */
const send = (message: ReaderMessage) => process.send?.(message, () => {});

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
  // The read sees the data of one moment, so its clock is fixed at the register's time of that moment.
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
