import { Refusal } from '../../rules/refusal.ts';

/** A refusal by the expense ledger. Its code, if it has one, is sent with the message. */
export class ExpenseServiceError extends Refusal {
  constructor(status: number, message: string, code?: string) {
    super(status, message, code ? { code } : {});
    this.name = 'ExpenseServiceError';
  }
}

export function badRequest(message: string, code?: string): ExpenseServiceError {
  return new ExpenseServiceError(400, message, code);
}

export function conflict(message: string, code: string): ExpenseServiceError {
  return new ExpenseServiceError(409, message, code);
}
