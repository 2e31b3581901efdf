/** The messages between the register and a reader process. A read is two exchanges: `begin`, then `run`. */
import { errorMessage } from '../rules/errors.ts';
import { Refusal } from '../rules/refusal.ts';
import { RegionalNotConfiguredError } from '../rules/regional/regional-snapshot.ts';
import type { ShiftBills } from '../shop/drawer/shift-ownership.ts';
import { DateRangeRefusal } from '../shop/reports/report-dates.ts';
import type { LONG_READS } from './catalogue.ts';

export type ReadName = keyof typeof LONG_READS;
export type ReadArguments<Name extends ReadName> = Parameters<(typeof LONG_READS)[Name]>;
export type ReadResult<Name extends ReadName> = Awaited<ReturnType<(typeof LONG_READS)[Name]>>;

/** The reads that yield the text of a file, and those that return a value. */
export type FileReadName = { [Name in ReadName]: ReadResult<Name> extends Generator<string> ? Name : never }[ReadName];
export type ValueReadName = Exclude<ReadName, FileReadName>;

export interface Read {
  readonly name: ReadName;
  readonly args: readonly unknown[];
  /** The empty file into which a read writes the text that it yields. */
  readonly filePath?: string;
}

export type ReaderCommand =
  | { kind: 'begin'; databasePath: string }
  | { kind: 'run'; read: Read; time: number; openShift: ShiftBills | undefined };

export type ReaderReply = { kind: 'done'; value: unknown } | { kind: 'failed'; failure: Failure };

export type ReaderMessage = ReaderReply | { kind: 'log'; level: 'warn' | 'error'; text: string };

/** The classes by which routes tell refusals apart, the most general last. A message cannot carry a class. */
const REFUSAL_CLASSES = [DateRangeRefusal, RegionalNotConfiguredError, Refusal];

interface Failure {
  readonly message: string;
  readonly stack?: string;
  readonly refusal?: { readonly classIndex: number; readonly members: object };
}

export function packFailure(error: unknown): Failure {
  const failure = { message: errorMessage(error), stack: error instanceof Error ? error.stack : undefined };
  if (!(error instanceof Refusal)) return failure;
  const classIndex = REFUSAL_CLASSES.findIndex((refusalClass) => error instanceof refusalClass);
  return { ...failure, refusal: { classIndex, members: { ...error } } };
}

export function unpackFailure({ message, stack, refusal }: Failure): Error {
  const error = Object.assign(new Error(message), { stack }, refusal?.members);
  const refusalClass = refusal && REFUSAL_CLASSES[refusal.classIndex];
  return refusalClass ? Object.setPrototypeOf(error, refusalClass.prototype) : error;
}
