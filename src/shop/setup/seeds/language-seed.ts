import type { Major } from '../../../rules/money.ts';

type Three<T> = readonly [T, T, T];

/** Two starters, three main dishes, two drinks and a dessert, in that order. */
type Menu<T> = readonly [T, T, T, T, T, T, T, T];

/** The slug ends the product's id. */
type Dish = readonly [slug: string, name: string];

/** Stored unchanged, whatever the store's currency. */
export const PRICE_SETS = {
  A: [280, 250, 800, 1100, 1200, 350, 200, 400],
  B: [250, 280, 320, 220, 150, 60, 70, 80],
  C: [280, 250, 800, 1100, 1200, 60, 70, 80],
  D: [250, 150, 450, 350, 380, 120, 80, 200],
  E: [250, 300, 450, 400, 200, 120, 80, 200],
  F: [300, 250, 450, 400, 350, 120, 80, 200],
  G: [250, 280, 400, 350, 450, 120, 80, 200],
  H: [250, 200, 300, 350, 400, 100, 80, 200],
} satisfies Record<string, Menu<Major>>;

/** The starting data of one language. Every field but the first is for the demo restaurant. */
export interface LanguageSeed {
  express: readonly [food: string, beverages: string, meal: string, tea: string, coffee: string, snack: string];
  categories: readonly [starters: string, mains: string, beverages: string, desserts: string];
  startersIcon: string;
  /** Set where the main dishes are burgers, whose category has an id and an icon of its own. */
  mains?: 'burger';
  prices: keyof typeof PRICE_SETS;
  dishes: Menu<Dish>;
  /** A phone is a fictional number of its country, or the phone library's example with another last digit. */
  customers: Three<readonly [name: string, phone: string]>;
  staff: readonly [manager: string, cashier: string, chef: string];
  /** Begins each table's number. Several are Cyrillic letters that only look Latin. */
  tableLabel: string;
}

/** The English menu, which several languages carry in translation under the same ids. */
export function houseMenu(names: Menu<string>): Menu<Dish> {
  return [
    ['paneer-tikka', names[0]],
    ['chicken-wings', names[1]],
    ['butter-chicken', names[2]],
    ['dal-makhani', names[3]],
    ['jeera-rice', names[4]],
    ['cola', names[5]],
    ['lemon-soda', names[6]],
    ['gulab-jamun', names[7]],
  ];
}
