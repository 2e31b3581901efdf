import type { Validation } from '../../print/templates/validation.ts';
import { Refusal } from '../../rules/refusal.ts';

/** Every refusal of the template store. `details` lists all the messages of a failed validation. */
export class MerchantTemplateError extends Refusal {
  constructor(message: string, status = 400, details?: readonly string[]) {
    super(status, message, details && { details });
    this.name = 'MerchantTemplateError';
  }
}

/** The validated value. Otherwise throws a refusal with the first violation in its message and all in `details`. */
export function requireValid<T>(result: Validation<T>, lead: string, status = 400): T {
  if (result.ok) return result.value;
  throw new MerchantTemplateError(`${lead}: ${result.errors[0]}`, status, result.errors);
}
