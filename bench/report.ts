/**
 * Lays out results as console rows of fixed-width columns. Headings and ratio rows both go through
 * `printRow`, which keeps them aligned; longer text is not cut and shifts the rest of its row.
 */
const LABEL_WIDTH = 44;
const CELL_WIDTH = 13;

export function printHeading(title: string, ...columns: string[]): void {
  console.log();
  printRow(title, ...columns);
}

export function printRow(label: string, ...cells: string[]): void {
  console.log(label.padEnd(LABEL_WIDTH) + cells.map((cell) => cell.padStart(CELL_WIDTH)).join(''));
}

/** Prints a figure, the one that it is compared with, their ratio and the limit for that ratio. */
export function printRatio(
  label: string,
  [base = 0, figure = 0]: readonly number[],
  unit: string,
  target: number,
): void {
  const ratio = figure / base;
  printRow(
    `  ${label}`,
    amount(base, unit),
    amount(figure, unit),
    ratio.toFixed(2),
    String(target),
    verdict(ratio, target),
  );
}

export function verdict(figure: number, limit: number): string {
  // A figure equal to the limit is met. NaN fails the comparison and so counts as missed.
  return figure <= limit ? 'met' : 'MISSED';
}

export function amount(value: number, unit: string): string {
  if (Number.isNaN(value)) return 'none';
  // 12.5 gives `12.50 ms`, and 730.4 gives `730 ms`.
  return `${value.toFixed(value < 50 ? 2 : 0)} ${unit}`;
}
