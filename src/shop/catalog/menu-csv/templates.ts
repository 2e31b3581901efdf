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
];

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
    [
      '',
      '',
      'Cappuccino',
      'Beverages',
      150,
      'Rich espresso with steamed milk',
      50,
      '',
      '',
      '',
      'veg,bestseller',
      'yes',
    ],
    ['', '', 'Espresso', 'Beverages', 100, '', 40, '', '', '', 'veg', 'yes'],
    ['', '', 'Cold Coffee', 'Beverages', 130, 'Chilled blended coffee', 45, '', '', '', 'veg,new_arrival', 'yes'],
    ['', '', 'Classic Burger', 'Food', 250, 'Juicy patty with lettuce and tomato', 100, '', '', '', 'non_veg', 'yes'],
    [
      '',
      '',
      'Veg Sandwich',
      'Food',
      180,
      'Fresh vegetables in toasted bread',
      60,
      '',
      '',
      '',
      'veg,new_arrival',
      'yes',
    ],
    ['', '', 'Chocolate Cake', 'Desserts', 120, 'Rich chocolate slice', '', '', '', '', 'veg', 'yes'],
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

export function menuTemplate(type: string): string {
  const rows = ownValue(TEMPLATES, type) ?? refuse(404, 'Unknown template type');
  return rows.map(toCsvRow).join('\n');
}
