/*
 * Writes two categories, four products and, for fine dining, three tables numbered T1 to T3. The
 * categories come before the products that name them in category_id.
 */
import type { ServiceModel } from '../first-run-request.ts';
import { seedFor } from './languages.ts';
import { insertCategory, insertProduct, insertTables } from './rows.ts';

const FOOD = 'cat-express-food';
const BEVERAGES = 'cat-express-beverages';
const TABLE_CAPACITIES = [4, 4, 6];

/** The minimum data that a shop needs to make a sale. Only the names depend on the language. */
export function seedExpressRestaurant(serviceModel: ServiceModel, language: unknown): void {
  // The names are taken by position, and the seed's order is not the menu's: the snack comes last
  // here but second in the food category.
  const [food, beverages, meal, tea, coffee, snack] = seedFor(language).express;
  insertCategory({ id: FOOD, name: food, color: '#F97316', icon: '🍽\ufe0f', sort_order: 1 });
  insertCategory({ id: BEVERAGES, name: beverages, color: '#0EA5E9', icon: '🥤', sort_order: 2 });
  insertProduct({ id: 'prod-express-meal', category_id: FOOD, name: meal, price: 150, sort_order: 1 });
  insertProduct({ id: 'prod-express-snack', category_id: FOOD, name: snack, price: 80, sort_order: 2 });
  insertProduct({ id: 'prod-express-tea', category_id: BEVERAGES, name: tea, price: 25, sort_order: 1 });
  insertProduct({ id: 'prod-express-coffee', category_id: BEVERAGES, name: coffee, price: 40, sort_order: 2 });
  if (serviceModel === 'finedine') insertTables('tbl-express', 'T', TABLE_CAPACITIES);
}
