/** Begins the notes of the expense that a payout from the drawer books. Nothing else links the two. */
export const PAYROLL_PAYOUT_NOTE_PREFIX = 'payroll_payout:';

const SALARY_WORDS = [
  ...['зарплат', 'заработн', 'оплата труда', 'жалақы', 'айлык', 'маош', 'maosh', 'oylik', 'маяна'],
  ...['salar', 'payroll', 'sueldo', 'salario', 'gehalt', 'lohn'],
];

/** Too short to be looked for inside other words: "sewage" is no pay. */
const SALARY_WORDS_ALONE = /^зп(?:\s|$)|(?<!\p{L})wages?(?!\p{L})/u;

/** Levies on pay are costs of their own. */
const EXCLUDED_WORDS = ['налог', 'взнос', 'tax', 'соцфонд', 'пенси'];

export function isSalaryCategory(name: string): boolean {
  const text = name.trim().toLowerCase().replaceAll('ё', 'е');
  const holds = (word: string) => text.includes(word);
  return (SALARY_WORDS.some(holds) || SALARY_WORDS_ALONE.test(text)) && !EXCLUDED_WORDS.some(holds);
}
