/** What a refusal tells the diagnostics. None of it reaches the caller unless the route reports its failures. */
export interface RefusalDiagnosis {
  /** The code by which the till picks its own wording. */
  readonly displayCode?: string;
  /** Bounded details for the failure record, such as `validation_code`. */
  readonly facts?: Readonly<Record<string, string | number>>;
}

/** A refused operation: the HTTP status and message to answer with, and any further fields of the answer. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly fields: Readonly<Record<string, unknown>> = {},
    readonly diagnosis: RefusalDiagnosis = {},
  ) {
    super(message);
    this.name = 'Refusal';
  }
}

/** Throws a refusal where an expression is needed: `findTable(id) ?? refuse(404, 'Table not found')`. */
export function refuse(...reason: ConstructorParameters<typeof Refusal>): never {
  throw new Refusal(...reason);
}

/** The commit itself failed, so it is unknown whether the change was saved. */
export class CommitFailure extends Error {
  constructor(cause: unknown) {
    super('The change could not be committed', { cause });
    this.name = 'CommitFailure';
  }
}

/** A step failed after the operation's change was committed, so the change is saved. */
export class CompletionFailure extends Error {
  constructor(cause: unknown) {
    super('The change was applied, but completing the operation failed', { cause });
    this.name = 'CompletionFailure';
  }
}

/** Runs the steps that follow a commit, so that their failure is never mistaken for "nothing was saved". */
export function completing<T>(steps: () => T): T {
  try {
    return steps();
  } catch (error) {
    throw new CompletionFailure(error);
  }
}
