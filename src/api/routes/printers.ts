import { MAINTENANCE_HANDOFF_HEADER } from '../../db/maintenance/maintenance-handoff.ts';
import { log } from '../../platform/log.ts';
import { getSupportedPrinterProfiles } from '../../print/escpos/profiles.ts';
import { detectConnectedPrinters } from '../../printers/detection/detect.ts';
import {
  createPrinter,
  deletePrinter,
  getPrinter,
  listPrinters,
  setDefaultPrinter,
  updatePrinter,
} from '../../printers/records.ts';
import { printBill } from '../../printers/requests/bill.ts';
import { getDeliverySlipPayment, printSlipOfOrder } from '../../printers/requests/delivery-slip.ts';
import { kickDrawer, testActivePrinter, testPrinter } from '../../printers/requests/device-checks.ts';
import { printKitchenTickets } from '../../printers/requests/kitchen.ts';
import { printMenu } from '../../printers/requests/menu.ts';
import { printTicketOfOrder } from '../../printers/requests/payment-ticket.ts';
import type { Fields } from '../../rules/fields.ts';
import { Refusal } from '../../rules/refusal.ts';
import { RegionalNotConfiguredError } from '../../rules/regional/regional-snapshot.ts';
import { created } from '../http/answer.ts';
import { leavingAtFirstWait } from '../http/database-admission.ts';
import type { FailurePolicy } from '../http/failures.ts';
import { requireAnyPermission, requirePermission } from '../http/permission-guards.ts';
import { missingCountryAsCode } from '../http/plain-failures.ts';
import { type ApiRequest, bodyOf, idOf, param, userIdOf, userOf } from '../http/request.ts';
import { getHttpRequestSignal } from '../http/request-tracking.ts';
import { failing, type Handler, router } from '../http/router.ts';

const manage = requirePermission('printers.manage');
const print = requirePermission('printing.execute');

const KOT = documentFailures('[Print KOT]');
const BILL = documentFailures('[Print Bill]');
const SLIP = documentFailures('[Print Delivery Slip]');
const SLIP_PAYMENT = documentFailures('[Delivery Slip Payment]');
const TICKET = documentFailures('[Print Payment Ticket]');
const MENU: FailurePolicy = {
  logAs: '[Print Menu] Error:',
  translate: missingCountryAsCode,
};

export const printerRoutes = router([
  ['GET', '/', requireAnyPermission('printers.manage', 'printing.execute'), getPrinters],
  ['GET', '/detect', manage, leavingAtFirstWait(getDetected)],
  ['GET', '/supported', manage, () => ({ printers: getSupportedPrinterProfiles() })],
  ['GET', '/delivery-slip-payment/:orderId', print, failing(SLIP_PAYMENT, getSlipPayment)],
  ['GET', '/:id', manage, (req) => ({ printer: getPrinter(idOf(req)) })],
  ['POST', '/', manage, (req) => created({ printer: createPrinter(bodyOf(req)) })],
  ['PUT', '/:id', manage, (req) => ({ printer: updatePrinter(idOf(req), bodyOf(req)) })],
  ['DELETE', '/:id', manage, acknowledging(deletePrinter, 'Printer deleted')],
  ['POST', '/:id/set-default', manage, acknowledging(setDefaultPrinter, 'Default printer set')],
  ['POST', '/:id/test', manage, printing((body, signal, req) => testPrinter(idOf(req), body, signal))],
  ['POST', '/test-active', print, printing(testActivePrinter)],
  ['POST', '/kick-drawer', requirePermission('cash.movements.manage'), printing(kickDrawer)],
  ['POST', '/print-kot', print, printing(printKitchenTickets, KOT)],
  ['POST', '/print-bill', print, printing(postBill, BILL)],
  ['POST', '/print-delivery-slip', print, printing(printSlipOfOrder, SLIP)],
  ['POST', '/print-payment-ticket', print, printing(printTicketOfOrder, TICKET)],
  ['POST', '/print-menu', requirePermission('catalog.view'), print, printing(postMenu, MENU)],
]);

type PrintRequest = (body: Fields, signal: AbortSignal | undefined, req: ApiRequest) => Promise<object>;

/** The request's signal cuts a send short when the register shuts down. */
function printing(operation: PrintRequest, failures: FailurePolicy = {}): Handler {
  const answer = async (req: ApiRequest) => ({
    success: true,
    ...(await operation(bodyOf(req), getHttpRequestSignal(req), req)),
  });
  return failing(failures, leavingAtFirstWait(answer));
}

/** An order cannot exist without a country, so a missing country is a server error here, not the caller's mistake. */
function documentFailures(tag: string): FailurePolicy {
  return {
    logAs: `${tag} Error:`,
    translate(error) {
      if (error instanceof Refusal) log.warn(tag, error.message);
      return error instanceof RegionalNotConfiguredError ? new Refusal(500, 'Internal server error') : undefined;
    },
  };
}

function acknowledging(change: (id: string) => void, message: string): Handler {
  return (req) => {
    change(idOf(req));
    return { message };
  };
}

function getPrinters(req: ApiRequest) {
  return { printers: listPrinters(userIdOf(req)) };
}

async function getDetected(req: ApiRequest) {
  const printers = await detectConnectedPrinters(getHttpRequestSignal(req));
  log.info('[Printer] Detected printers:', printers);
  return { printers };
}

function getSlipPayment(req: ApiRequest) {
  return { payment: getDeliverySlipPayment(param(req, 'orderId')) };
}

function postBill(body: Fields, signal: AbortSignal | undefined, req: ApiRequest) {
  // Only what the Server App's listener forwards has this header.
  const isFromServerApp = req.get(MAINTENANCE_HANDOFF_HEADER) !== undefined;
  return printBill(body, { user: userOf(req), isFromServerApp }, signal);
}

function postMenu(_body: Fields, signal: AbortSignal | undefined, req: ApiRequest) {
  return printMenu(req.body, signal);
}
