export type TextDirection = 'ltr' | 'rtl';

export interface DirectionSpec {
  readonly base: TextDirection;
  readonly document: TextDirection;
  readonly block: TextDirection;
  readonly value: TextDirection;
}

const RTL_SCRIPT = /[\u0591-\u07FF\u08A0-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFF]/;

const MAX_ISLAND_LENGTH = 64;
const WEB_ADDRESS = /^(?:https?:\/\/|www\.)/i;
const EMAIL_ADDRESS = /^[\w.+-]+@[\w-]+(?:\.[\w-]+)+$/;
const PHONE_NUMBER = /^[+(\d][\d\s().\-/]{3,}\d$/;
const AMOUNT = /^[\s$€£¥₹\uFDFC¤]*[+-]?\d[\d,\s.'’]*(?:%|[A-Z]{2,3})?[\s%]*$/;
const IDENTIFIER = /^[A-Za-z\d][\w\s./#:+-]*$/;

export function resolveDirectionSpec(base: TextDirection): DirectionSpec {
  return Object.freeze({ base, document: base, block: base, value: base });
}

export function containsRtlScript(text: string): boolean {
  return RTL_SCRIPT.test(text);
}

/** Whether a value is surely left-to-right material, which must not be reordered inside a right-to-left document. */
function isLtrIsland(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  const text = value.trim();
  if (!text || text.length > MAX_ISLAND_LENGTH || containsRtlScript(text)) return false;
  if ([WEB_ADDRESS, EMAIL_ADDRESS, PHONE_NUMBER, AMOUNT].some((form) => form.test(text))) return true;
  return IDENTIFIER.test(text) && /\d/.test(text) && text.split(/\s+/).length <= 3;
}

export function resolveValueDirection(text: string, base: TextDirection): TextDirection {
  return isLtrIsland(text) ? 'ltr' : base;
}

export function resolveScopeDirection(scope: string, base: TextDirection, value = ''): TextDirection {
  return scope === 'value' ? resolveValueDirection(value, base) : base;
}
