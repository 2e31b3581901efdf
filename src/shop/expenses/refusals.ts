import { Refusal } from '../../rules/refusal.ts';

/** The ledger's "no". The code, where there is one, is answered beside the words. */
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
