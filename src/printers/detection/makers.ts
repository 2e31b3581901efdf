/** Make and model by the words in a queue's name, options or driver. The first rule that holds decides. */
import { type MakeAndModel, UNKNOWN_PRINTER } from './detected-printer.ts';

/**
 * `holds` is already worked out when a table is built, so a rule's position affects only which one
 * wins.
 */
type Rule = readonly [holds: boolean, make: string, model: string];

const EPSON_MODELS = ['TM-m30', 'TM-T88', 'TM-T82', 'TM-T20'];
/**
 * Looked for on macOS only; the Windows detection knows just the list above.
 */
const FURTHER_EPSON_MODELS = ['TM-T60', 'TM-L90', 'TM-H600'];

/**
 * A plain search for parts of words that minds the case, so text and words must both be in lower
 * case.
 */
const mentions = (text: string, ...words: string[]) => words.some((word) => text.includes(word));
const xprinterModel = (text: string) => (text.includes('80') ? 'Xprinter 80mm' : 'Xprinter 58mm');

/**
 * When no rule holds, the shared unknown printer is returned, never undefined.
 */
function firstThatHolds(rules: readonly Rule[]): MakeAndModel {
  const [, make, model] = rules.find(([holds]) => holds) ?? [];
  return make && model ? { make, model } : UNKNOWN_PRINTER;
}

/** `optionsText` is what `lpoptions` said, if it ran. */
export function detectMacOSMakeModel(name: string, optionsText: string | undefined): MakeAndModel {
  const queue = name.toLowerCase();
  // With no options to search, the maker has to show in the queue name, so "epson" is looked for
  // there.
  if (optionsText === undefined) {
    return firstThatHolds([
      [mentions(queue, 'epson', 'tm-'), 'Epson', 'TM Series'],
      [mentions(queue, 'xprinter'), 'Xprinter', xprinterModel(queue)],
    ]);
  }
  const options = optionsText.toLowerCase();
  // Makers stand before the generic rules, because a name can meet both: "zj-58" holds for Zjiang
  // and for the generic 58 mm rule, and must give Zjiang.
  return firstThatHolds([
    [mentions(options, 'epson') || mentions(queue, 'tm-'), 'Epson', extractEpsonModel(queue)],
    [mentions(options, 'xprinter') || mentions(queue, 'xprinter'), 'Xprinter', xprinterModel(queue)],
    [mentions(options, 'star') || mentions(queue, 'tsp'), 'Star', 'TSP Thermal'],
    [mentions(options, 'zjiang') || mentions(queue, 'zj'), 'Zjiang', '58mm Thermal'],
    [mentions(options, 'zebra'), 'Zebra', 'Zebra Thermal'],
    [mentions(options, 'brother'), 'Brother', 'Brother Thermal'],
    [mentions(options, 'canon'), 'Canon', 'Canon Printer'],
    [mentions(options, 'hp', 'hewlett'), 'HP', 'HP Printer'],
    [mentions(queue, '58', 'thermal'), 'Generic', '58mm Thermal Printer'],
    [mentions(queue, '80'), 'Generic', '80mm Thermal Printer'],
  ]);
}

function extractEpsonModel(queue: string): string {
  // The queue name comes in lower case, so the known names are lowered for the search but returned
  // as spelt: "epson_tm-t88v" gives "TM-T88".
  const model = [...EPSON_MODELS, ...FURTHER_EPSON_MODELS].find((known) => queue.includes(known.toLowerCase()));
  if (model) return model;
  // This must precede the "tm-" test, which would also match it. "Epson Thermal" is left for
  // queues that only their options show to be an Epson.
  if (queue.includes('tm-u')) return 'TM-U Series';
  return queue.includes('tm-') ? 'TM Series' : 'Epson Thermal';
}

export function detectWindowsMakeModel(name: string, driver: string): MakeAndModel {
  const text = `${name} ${driver}`.toLowerCase();
  // The model is sought in the queue name alone, as spelt: "EPSON TM-T20III" gives "TM-T20", while
  // "Till" with an Epson driver gives "TM Series". The value is used only if the Epson rule wins.
  const epsonModel = EPSON_MODELS.find((known) => name.includes(known)) ?? 'TM Series';
  return firstThatHolds([
    [mentions(text, 'epson') || mentions(name.toLowerCase(), 'tm-'), 'Epson', epsonModel],
    [mentions(text, 'xprinter'), 'Xprinter', xprinterModel(text)],
    [mentions(text, 'star', 'tsp'), 'Star', 'TSP Thermal'],
    [mentions(text, 'zjiang'), 'Zjiang', '58mm Thermal'],
    [mentions(text, 'zebra'), 'Zebra', 'Zebra Thermal'],
    [mentions(text, 'brother'), 'Brother', 'Brother Thermal'],
    [mentions(text, '58', 'thermal'), 'Generic', '58mm Thermal'],
    [mentions(text, '80'), 'Generic', '80mm Thermal'],
  ]);
}
