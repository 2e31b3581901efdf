/** The test page: it shows that bytes arrive, that the column count fits the paper and, if asked, that images print. */
import type { ThermalCapabilities } from '../escpos/capabilities.ts';
import { type CutMode, concatBytes } from '../escpos/commands.ts';
import { buildEscPos } from '../escpos/encoder.ts';
import { printLabel } from '../labels/catalogue.ts';
import type { PrintConceptId } from '../labels/concepts.ts';
import {
  buildRasterDiagnosticBands,
  encodeRasterFeedAndCut,
  encodeRasterUnits,
  rasterCapabilityEnabled,
} from '../raster/bands.ts';
import { wrapToDisplayCells } from '../text/display-cells.ts';
import { columnsForPaperWidth } from '../text/paper-width.ts';
import { bold, centered } from '../text/tokens.ts';
import { barOf, normalizeText } from './fitting.ts';
import { normalizePrintLanguage } from './print-context.ts';
import { dateTimeText } from './time-text.ts';

interface TestPageOptions {
  paperWidth: string;
  cutMode: CutMode;
  language: string;
  timezone: string;
  /** A stored timestamp. */
  printedAt: string;
  /** Given only for the raster probe. Without them the page is plain ASCII. */
  capabilities?: ThermalCapabilities;
}

export function buildTestPage(options: TestPageOptions): Uint8Array {
  const { cutMode, capabilities } = options;
  // A paper width that is not recognised is treated as 48 columns, so the test page can still be
  // printed.
  const columns = columnsForPaperWidth(options.paperWidth) ?? 48;
  const lines = testPageLines(columns, options);
  if (!capabilities || !rasterCapabilityEnabled(capabilities)) {
    // On the text-only path the cut is a token at the end of the lines, and the encoder needs
    // cutMode to carry it out.
    return buildEscPos([...lines, '{CUT}'], false, { cutMode, columns });
  }
  // The bands are built to the printer's own dot width and band height limit, so the probe tests
  // the size that real images would use.
  const bands = buildRasterDiagnosticBands(capabilities.raster.widthDots, capabilities.raster.maxBandHeight);
  // The order matters: text, then image, then feed and cut. The text is encoded without {CUT}
  // here, as a cut at that point would separate the image from the page it belongs to.
  return concatBytes([
    buildEscPos(lines, false, { columns, capabilities }),
    encodeRasterUnits([{ unitId: 'diagnostic-test-page', financial: false, complete: true, bands }], capabilities),
    encodeRasterFeedAndCut(cutMode),
  ]);
}

function testPageLines(columns: number, { language, timezone, printedAt }: TestPageOptions): string[] {
  // An unknown language falls back to English labels.
  const label = (concept: PrintConceptId) =>
    normalizeText(printLabel(normalizePrintLanguage(language), concept), undefined);
  const bar = barOf({ columns });
  // The digit ruler and the line of X are both exactly as long as the column count, so a wrong
  // count shows as a line that breaks or stops short of the edge. The ruler repeats 1 to 9 and 0:
  // on 32 columns it ends in 2, on 48 in 8. {INIT} stands first so that the page starts from a
  // reset printer.
  return [
    '{INIT}',
    centered(bold(label('print.test.title'))),
    '',
    bar,
    centered(label('print.test.networkUsb')),
    bar,
    '',
    `${label('print.test.columns')}: ${columns}`,
    ...wrapToDisplayCells(label('print.test.wrapHint'), columns),
    Array.from({ length: columns }, (_, index) => (index + 1) % 10).join(''),
    'X'.repeat(columns),
    bar,
    `${label('print.time')}: ${dateTimeText(printedAt, { locale: 'en-US', timezone })}`,
    '',
    bar,
    centered(label('print.test.success')),
    bar,
  ];
}
