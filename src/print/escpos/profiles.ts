/** The printer models that the register knows, and what one configured printer means for a print job. */
import { isRecord } from '../../rules/fields.ts';
import { columnsForPaperWidth, dotsForColumns } from '../text/paper-width.ts';
import { layoutColumnsForTextSize, normalizePrinterTextSize } from '../text/text-size.ts';
import {
  GENERIC_THERMAL_CAPABILITIES,
  LATIN_THERMAL_CAPABILITIES,
  mergeThermalCapabilities,
  type ThermalCapabilities,
} from './capabilities.ts';
import type { CutMode } from './commands.ts';

export interface PrinterProfile {
  readonly id: string;
  readonly make: string;
  readonly model: string;
  /** Lower-case texts that identify the model within a printer's name. */
  readonly aliases: readonly string[];
  readonly commandSet: 'escpos';
  readonly defaultPaperWidth: string;
  readonly defaultPort: number;
  readonly fontAColumns: number;
  readonly fontBColumns: number;
  readonly printWidthMm?: number;
  readonly cutMode: CutMode;
  readonly capabilities: ThermalCapabilities;
  readonly notes?: string;
}

/** What a stored or a detected printer says about itself. */
export interface PrinterDescription {
  name?: string | null;
  make?: string | null;
  model?: string | null;
  profile_id?: string | null;
  profileId?: string | null;
  paper_width?: string | null;
  paperWidth?: string | null;
  text_size?: string | null;
}

export interface PrinterContext {
  profile: PrinterProfile;
  /** What layouts must target: half the printer's columns when its text is extra large. */
  columns: number;
  capabilities: ThermalCapabilities;
}

function withRaster(base: ThermalCapabilities, widthDots: number): ThermalCapabilities {
  return { ...base, raster: { enabled: true, widthDots, maxBandHeight: 200, modes: ['mixed', 'whole-receipt'] } };
}

const GENERIC_80: PrinterProfile = {
  id: 'generic-escpos-80',
  make: 'Generic',
  model: 'ESC/POS 80mm',
  aliases: ['generic 80mm', '80mm thermal', 'thermal 80'],
  commandSet: 'escpos',
  defaultPaperWidth: 'cols-42',
  defaultPort: 9100,
  fontAColumns: 42,
  fontBColumns: 64,
  cutMode: 'full',
  capabilities: withRaster(GENERIC_THERMAL_CAPABILITIES, 576),
};

const GENERIC_58: PrinterProfile = {
  id: 'generic-escpos-58',
  make: 'Generic',
  model: 'ESC/POS 58mm',
  aliases: ['generic 58mm', '58mm thermal', 'thermal 58'],
  commandSet: 'escpos',
  defaultPaperWidth: 'cols-32',
  defaultPort: 9100,
  fontAColumns: 32,
  fontBColumns: 56,
  cutMode: 'full',
  capabilities: withRaster(GENERIC_THERMAL_CAPABILITIES, 384),
};

const EPSON_TM: PrinterProfile = {
  id: 'epson-tm-series',
  make: 'Epson',
  model: 'TM Series ESC/POS',
  aliases: ['epson tm', 'tm-t88', 'tm-t82', 'tm-t20', 'tm-m30'],
  commandSet: 'escpos',
  defaultPaperWidth: 'cols-48',
  defaultPort: 9100,
  fontAColumns: 48,
  fontBColumns: 64,
  cutMode: 'partial',
  capabilities: withRaster(LATIN_THERMAL_CAPABILITIES, 576),
};

/** Two models of the series have a narrower print head. */
const EPSON_TM_512: PrinterProfile = {
  ...EPSON_TM,
  defaultPaperWidth: 'cols-42',
  fontAColumns: 42,
  fontBColumns: 56,
  capabilities: withRaster(LATIN_THERMAL_CAPABILITIES, 512),
};
const HAS_512_DOTS = /tm[- ]?t(?:70|88)/;

/** In matching order. */
const SUPPORTED_PRINTER_PROFILES: readonly PrinterProfile[] = [
  {
    id: 'xprinter-xp-v320m-v330m',
    make: 'Xprinter',
    model: 'XP-V320M / XP-V330M',
    aliases: ['xprinter xp-v320m', 'xprinter xp-v330m', 'xp-v320m', 'xp-v330m', 'v320m', 'v330m'],
    commandSet: 'escpos',
    defaultPaperWidth: 'cols-48',
    defaultPort: 9100,
    fontAColumns: 48,
    fontBColumns: 64,
    printWidthMm: 72,
    cutMode: 'partial',
    capabilities: {
      ...withRaster(LATIN_THERMAL_CAPABILITIES, 576),
      encoding: { ...LATIN_THERMAL_CAPABILITIES.encoding, startsInChinese: true },
    },
    notes:
      '80mm ESC/POS receipt printer. This profile declares 72mm print width and 576 dots/line, which is 48 Font A and 64 Font B columns; vendor listings also give 42/56 for the 512-dot variant, which is what generic-escpos-80 assumes.',
  },
  EPSON_TM,
  GENERIC_80,
  GENERIC_58,
];

export function getSupportedPrinterProfiles(): readonly PrinterProfile[] {
  return SUPPORTED_PRINTER_PROFILES;
}

/** The first profile named anywhere in the given parts: a printer's name, make and model. */
export function matchSupportedPrinterProfile(...parts: (string | null | undefined)[]): PrinterProfile | undefined {
  const haystack = parts.filter(Boolean).join(' ').toLowerCase().replace(/_+/g, '-');
  const profile = SUPPORTED_PRINTER_PROFILES.find(({ model, aliases }) =>
    [model.toLowerCase(), ...aliases].some((token) => haystack.includes(token)),
  );
  return profile === EPSON_TM && HAS_512_DOTS.test(haystack) ? EPSON_TM_512 : profile;
}

export function resolvePrinterProfile(printer?: PrinterDescription | null): PrinterProfile {
  const profileId = printer?.profile_id || printer?.profileId;
  const paperWidth = printer?.paper_width || printer?.paperWidth || '';
  return (
    SUPPORTED_PRINTER_PROFILES.find(({ id }) => id === profileId) ??
    matchSupportedPrinterProfile(printer?.name, printer?.make, printer?.model) ??
    (paperWidth.startsWith('58mm') ? GENERIC_58 : GENERIC_80)
  );
}

function getPrinterCapabilities(profile: PrinterProfile, arabicShapingOverride?: unknown): ThermalCapabilities {
  return mergeThermalCapabilities(profile.capabilities, arabicShapingOverride);
}

function columnsOnPaper(profile: PrinterProfile, paperWidth: unknown): number {
  return columnsForPaperWidth(paperWidth || profile.defaultPaperWidth) ?? profile.fontAColumns;
}

/** Images are as wide as the text beside them, and never wider than the print head, which would cut them off. */
export function capabilitiesForPrinter(
  profile: PrinterProfile,
  paperWidth: unknown,
  arabicShapingOverride?: unknown,
): ThermalCapabilities {
  const capabilities = getPrinterCapabilities(profile, arabicShapingOverride);
  const { raster } = capabilities;
  const widthDots = dotsForColumns(columnsOnPaper(profile, paperWidth));
  if (!raster.enabled || widthDots >= raster.widthDots) return capabilities;
  return { ...capabilities, raster: { ...raster, widthDots } };
}

export function resolvePrinterContext(printer: PrinterDescription, arabicShapingOverride?: unknown): PrinterContext {
  const profile = resolvePrinterProfile(printer);
  const textSize = normalizePrinterTextSize(printer.text_size);
  const { paper_width } = printer;
  const capabilities = capabilitiesForPrinter(profile, paper_width, arabicShapingOverride);
  return {
    profile,
    columns: layoutColumnsForTextSize(columnsOnPaper(profile, paper_width), textSize),
    capabilities: textSize === 'normal' ? capabilities : { ...capabilities, textSize },
  };
}

/** The printer record for a till that drives its own printer. As for any "webusb" one, the output is returned. */
export function registerPrinterFromBody(body: unknown) {
  const hint = isRecord(body) ? body.registerPrinter : undefined;
  if (!isRecord(hint)) return undefined;
  const paper_width = Number(hint.paperWidth) === 80 ? '80mm' : '58mm';
  return { id: 0, name: 'Register printer', connection_type: 'webusb', paper_width, is_default: 0 } as const;
}
