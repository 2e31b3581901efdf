/** Starts the notes of the expense that is booked for a payout from the drawer. Nothing else links the two. */
export const PAYROLL_PAYOUT_NOTE_PREFIX = 'payroll_payout:';

const SALARY_WORDS = [
  ...['зарплат', 'заработн', 'оплата труда', 'жалақы', 'айлык', 'маош', 'maosh', 'oylik', 'маяна'],
  ...['salar', 'payroll', 'sueldo', 'salario', 'gehalt', 'lohn'],
];

/** These must match as whole words: "sewage" is not a wage. */
const SALARY_WORDS_ALONE = /^зп(?:\s|$)|(?<!\p{L})wages?(?!\p{L})/u;

/** Taxes and contributions on pay do not count as salary. */
const EXCLUDED_WORDS = ['налог', 'взнос', 'tax', 'соцфонд', 'пенси'];

export function isSalaryCategory(name: string): boolean {
  const text = name.trim().toLowerCase().replaceAll('ё', 'е');
  const holds = (word: string) => text.includes(word);
  return (SALARY_WORDS.some(holds) || SALARY_WORDS_ALONE.test(text)) && !EXCLUDED_WORDS.some(holds);
}
