/** What the register asks of the print service. A failure status is a result; only the exchange itself can reject. */

import { textOrUndefined } from '../../rules/fields.ts';
import { ippRequest, type PrintService } from './client.ts';
import { type IppAttribute, type IppGroup, type IppResponse, VALUE_TAG } from './messages.ts';

const OP_PRINT_JOB = 0x0002;
const OP_GET_PRINTER_ATTRIBUTES = 0x000b;
const OP_CUPS_GET_DEFAULT = 0x4001;
const OP_CUPS_GET_PRINTERS = 0x4002;

const IPP_STATUS_OK_MAX = 0x00ff;
const IPP_STATUS_CLIENT_ERROR_NOT_FOUND = 0x0406;
const IPP_STATUS_SERVER_ERROR_NOT_ACCEPTING_JOBS = 0x0506;
const IPP_STATUS_SERVER_ERROR_BUSY = 0x0507;
const IPP_STATUS_SERVER_ERROR_JOB_CANCELED = 0x0508;

const CUPS_RAW_DOCUMENT_FORMAT = 'application/vnd.cups-raw';

/** Values of "printer-state". */
export const PRINTER_PROCESSING = 4;
export const PRINTER_STOPPED = 5;

interface IppPrinterCheck {
  exists: boolean;
  statusCode: number;
  detail?: string;
  state?: number;
  isAcceptingJobs?: boolean;
  stateReasons?: string[];
}

interface IppPrintResult {
  ok: boolean;
  statusCode: number;
  jobId?: number;
  detail?: string;
}

const requesting = (...values: string[]) => ({ tag: VALUE_TAG.keyword, name: 'requested-attributes', values });

const USER: IppAttribute = { tag: VALUE_TAG.nameWithoutLanguage, name: 'requesting-user-name', values: ['harbrin'] };
const REQUESTED_PRINTER_ATTRIBUTES = requesting(
  'printer-name',
  'printer-info',
  'printer-make-and-model',
  'printer-state',
  'printer-is-accepting-jobs',
  'device-uri',
  'printer-uri-supported',
);
const LISTING = { path: '/', attributes: [USER, REQUESTED_PRINTER_ATTRIBUTES] };

export async function ippGetPrinters(service: PrintService, signal?: AbortSignal): Promise<IppGroup[]> {
  return (await ippRequest(service, { ...LISTING, operation: OP_CUPS_GET_PRINTERS, signal })).groups;
}

export async function ippGetDefaultPrinterName(service: PrintService, signal?: AbortSignal): Promise<string | null> {
  const { groups } = await ippRequest(service, { ...LISTING, operation: OP_CUPS_GET_DEFAULT, signal });
  return firstText(groups[0], 'printer-name') ?? null;
}

export async function ippGetPrinterAttributes(
  service: PrintService,
  queue: string,
  signal?: AbortSignal,
): Promise<IppPrinterCheck> {
  const call = about(queue, requesting('printer-state', 'printer-is-accepting-jobs', 'printer-state-reasons'));
  const answer = await ippRequest(service, { ...call, operation: OP_GET_PRINTER_ATTRIBUTES, signal });
  const { statusCode } = answer;
  if (statusCode > IPP_STATUS_OK_MAX) {
    const exists = statusCode !== IPP_STATUS_CLIENT_ERROR_NOT_FOUND;
    return { exists, statusCode, detail: formatIppStatusError(answer, queue) };
  }
  const stateReasons = answer.groups[0]?.get('printer-state-reasons')?.filter((reason) => typeof reason === 'string');
  return { exists: true, statusCode, ...queueState(answer.groups[0]), stateReasons };
}

export async function ippPrintRaw(
  service: PrintService,
  queue: string,
  document: Uint8Array,
  signal?: AbortSignal,
): Promise<IppPrintResult> {
  const call = about(
    queue,
    { tag: VALUE_TAG.nameWithoutLanguage, name: 'job-name', values: ['Pellic receipt'] },
    { tag: VALUE_TAG.mimeMediaType, name: 'document-format', values: [CUPS_RAW_DOCUMENT_FORMAT] },
    // A queue may have banner pages, which a receipt printer would print as text.
    { tag: VALUE_TAG.keyword, name: 'job-sheets', values: ['none'] },
  );
  const answer = await ippRequest(service, { ...call, operation: OP_PRINT_JOB, document, signal });
  const { statusCode, groups } = answer;
  const ok = statusCode <= IPP_STATUS_OK_MAX;
  const detail = ok ? undefined : formatIppStatusError(answer, queue);
  return { ok, statusCode, jobId: firstNumber(groups[0], 'job-id'), detail };
}

export function queueState(group: IppGroup | undefined): Pick<IppPrinterCheck, 'state' | 'isAcceptingJobs'> {
  const accepting = group?.get('printer-is-accepting-jobs')?.[0];
  return {
    state: firstNumber(group, 'printer-state'),
    isAcceptingJobs: typeof accepting === 'boolean' ? accepting : undefined,
  };
}

export function firstText(group: IppGroup | undefined, name: string): string | undefined {
  return textOrUndefined(group?.get(name)?.[0]);
}

function firstNumber(group: IppGroup | undefined, name: string): number | undefined {
  const value = group?.get(name)?.[0];
  return typeof value === 'number' ? value : undefined;
}

function about(queue: string, ...own: IppAttribute[]) {
  const path = `/printers/${encodeURIComponent(queue)}`;
  const uri = { tag: VALUE_TAG.uri, name: 'printer-uri', values: [`ipp://localhost${path}`] };
  return { path, attributes: [uri, USER, ...own] };
}

function formatIppStatusError({ statusCode, operationAttributes }: IppResponse, queue: string): string {
  switch (statusCode) {
    case IPP_STATUS_CLIENT_ERROR_NOT_FOUND:
      return `Printer queue "${queue}" was not found in macOS Printers & Scanners. Add the USB printer in System Settings > Printers & Scanners and make sure the printer name in Pellic matches the CUPS queue name.`;
    case IPP_STATUS_SERVER_ERROR_NOT_ACCEPTING_JOBS:
      return `Printer "${queue}" is not accepting jobs`;
    case IPP_STATUS_SERVER_ERROR_BUSY:
      return `Printer "${queue}" is busy`;
    case IPP_STATUS_SERVER_ERROR_JOB_CANCELED:
      return `Print job for "${queue}" was canceled at the printer`;
    default: {
      const message = firstText(operationAttributes, 'status-message')?.trim();
      const status = `IPP status 0x${statusCode.toString(16)}`;
      return message ? `${message} (${status})` : status;
    }
  }
}
