/** The columns of the three menu files, and a sample of each to start from. */
import { type CsvField, toCsvRow } from '../../../rules/csv.ts';
import { ownValue } from '../../../rules/fields.ts';
import { refuse } from '../../../rules/refusal.ts';

export const CATEGORY_COLUMNS = ['name', 'description', 'color', 'icon', 'sort_order'];

export const PRODUCT_COLUMNS = [
  'id',
  'sku',
  'name',
  'category',
  'price',
  'description',
  'cost',
  'tax_category',
  'tax_behavior',
  'cashback_percent',
  'tags',
  'is_active',
] as const;

export type ProductCsvColumn = (typeof PRODUCT_COLUMNS)[number];

export const ADDON_COLUMNS = [
  'group_name',
  'addon_name',
  'price',
  'group_required',
  'group_min_select',
  'group_max_select',
  'track_inventory',
  'stock_quantity',
  'low_stock_threshold',
];

/** Amounts are whole numbers, which read the same under every decimal separator. */
const TEMPLATES: Readonly<Record<string, readonly (readonly CsvField[])[]>> = {
  categories: [
    CATEGORY_COLUMNS,
    ['Beverages', 'Hot and cold drinks', 'blue', '☕', 1],
    ['Food', 'Snacks and meals', 'green', '🍔', 2],
    ['Desserts', 'Sweet treats', 'pink', '🍰', 3],
    ['Combos', 'Meal deals and bundles', 'amber', '🎁', 4],
  ],
  products: [
    PRODUCT_COLUMNS,
    sampleProduct({
      name: 'Cappuccino',
      category: 'Beverages',
      price: 150,
      description: 'Rich espresso with steamed milk',
      cost: 50,
      tags: 'veg,bestseller',
    }),
    sampleProduct({ name: 'Espresso', category: 'Beverages', price: 100, cost: 40, tags: 'veg' }),
    sampleProduct({
      name: 'Cold Coffee',
      category: 'Beverages',
      price: 130,
      description: 'Chilled blended coffee',
      cost: 45,
      tags: 'veg,new_arrival',
    }),
    sampleProduct({
      name: 'Classic Burger',
      category: 'Food',
      price: 250,
      description: 'Juicy patty with lettuce and tomato',
      cost: 100,
      tags: 'non_veg',
    }),
    sampleProduct({
      name: 'Veg Sandwich',
      category: 'Food',
      price: 180,
      description: 'Fresh vegetables in toasted bread',
      cost: 60,
      tags: 'veg,new_arrival',
    }),
    sampleProduct({
      name: 'Chocolate Cake',
      category: 'Desserts',
      price: 120,
      description: 'Rich chocolate slice',
      tags: 'veg',
    }),
  ],
  addons: [
    ADDON_COLUMNS,
    ['Size', 'Small', 0, 'no', 1, 1, 'no', 0, 0],
    ['Size', 'Regular', 20, 'no', 1, 1, 'no', 0, 0],
    ['Size', 'Large', 40, 'no', 1, 1, 'no', 0, 0],
    ['Milk Type', 'Full Cream', 0, 'yes', 1, 1, 'no', 0, 0],
    ['Milk Type', 'Oat Milk', 30, 'yes', 1, 1, 'no', 0, 0],
    ['Milk Type', 'Almond Milk', 40, 'yes', 1, 1, 'no', 0, 0],
    ['Extras', 'Extra Shot', 30, 'no', 0, 3, 'no', 0, 0],
    ['Extras', 'Extra Sugar', 0, 'no', 0, 3, 'no', 0, 0],
    ['Temperature', 'Hot', 0, 'yes', 1, 1, 'no', 0, 0],
    ['Temperature', 'Cold (Iced)', 10, 'yes', 1, 1, 'no', 0, 0],
  ],
};

function sampleProduct(cells: Partial<Record<ProductCsvColumn, CsvField>>): CsvField[] {
  const product = { is_active: 'yes', ...cells };
  return PRODUCT_COLUMNS.map((column) => product[column] ?? '');
}

export function menuTemplate(type: string): string {
  const rows = ownValue(TEMPLATES, type) ?? refuse(404, 'Unknown template type');
  return rows.map(toCsvRow).join('\n');
}
