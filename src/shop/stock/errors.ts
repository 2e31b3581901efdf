/*
 * Gives the stock services their own Refusal classes, so that a caller can tell them apart by type
 * or by `name`, with the status and message passed through.
 */
import { Refusal } from '../../rules/refusal.ts';

export class InventoryServiceError extends Refusal {
  override readonly name = 'InventoryServiceError';
}

/** A refusal with a `code` for the till and, where diagnostics may record it, a validation code. */
class CodedRefusal extends Refusal {
  /**
   * One diagnostic code fills both `code` and the validation fact; a separate `code` replaces only
   * the former. Without either, both objects stay empty.
   */
  constructor(
    status: number,
    message: string,
    readonly diagnosticCode?: string,
    code = diagnosticCode,
  ) {
    super(status, message, code ? { code } : {}, diagnosticCode ? { facts: { validation_code: diagnosticCode } } : {});
  }
}

export class SupplyServiceError extends CodedRefusal {
  override readonly name = 'SupplyServiceError';
}

export class RecipeServiceError extends CodedRefusal {
  override readonly name = 'RecipeServiceError';
}

export class PurchasingServiceError extends Refusal {
  override readonly name = 'PurchasingServiceError';

  constructor(status: number, message: string, code: string) {
    super(status, message, { code });
  }
}
