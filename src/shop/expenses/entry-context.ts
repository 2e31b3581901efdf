import { currentBusinessDate } from '../../db/settings/business-day.ts';
import { getOpenSession } from '../drawer/gate.ts';
import { getTenantCurrency } from '../settings/regional.ts';

/** The defaults of the form on which an expense is entered. */
export function getExpenseContext() {
  return {
    currency_code: getTenantCurrency(),
    business_date: currentBusinessDate(),
    cash_session_open: Boolean(getOpenSession()),
  };
}
