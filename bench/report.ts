const LABEL_WIDTH = 44;
const CELL_WIDTH = 12;

export function printHeading(title: string, ...columns: string[]): void {
  console.log();
  printRow(title, ...columns);
}

export function printRow(label: string, ...cells: string[]): void {
  console.log(label.padEnd(LABEL_WIDTH) + cells.map((cell) => cell.padStart(CELL_WIDTH)).join(''));
}

/** A figure beside the one that it is held against, their ratio and the most that the ratio should be. */
export function printRatio(
  label: string,
  [base = 0, figure = 0]: readonly number[],
  unit: string,
  target: number,
): void {
  const ratio = figure / base;
  const verdict = ratio <= target ? 'met' : 'MISSED';
  printRow(`  ${label}`, amount(base, unit), amount(figure, unit), ratio.toFixed(2), String(target), verdict);
}

export function amount(value: number, unit: string): string {
  return `${value.toFixed(value < 50 ? 2 : 0)} ${unit}`;
}
