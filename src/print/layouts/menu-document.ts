/** Which products a printed menu shows, and in what order. */
import { groupBy, indexBy } from '../../rules/lists.ts';
import type { DirectionalText } from '../documents/values.ts';
import { directionalText, figure } from '../documents/wording.ts';
import type { TextDirection } from '../text/direction.ts';
import { safePrinterText } from '../text/tokens.ts';

export interface MenuCategoryInput {
  id: string;
  name: string;
  isActive: boolean;
  sortOrder: number;
}

/** One sellable form: a product, or one of its variants. */
export interface MenuProductInput {
  /**
   * Null means uncategorised, which is not the same as hidden: such a product needs no
   * `includeHidden` to be printed.
   */
  categoryId: string | null;
  name: string;
  /** Major units. */
  price: number;
  isActive: boolean;
  trackInventory: boolean;
  /**
   * Matters only with `trackInventory`; an untracked product is listed even at 0.
   */
  stockQuantity: number;
  sortOrder: number;
  description?: string | null;
  modifiers?: readonly { name: string; options: readonly { name: string; price: number }[] }[];
}

export interface MenuOptions {
  includeInactive?: boolean;
  includeOutOfStock?: boolean;
  /** Products whose category is inactive or gone. */
  includeHidden?: boolean;
  includeDescriptions?: boolean;
  includeModifiers?: boolean;
  businessName: string;
  /** Already formatted. */
  printedAt: string;
  baseDirection: TextDirection;
  formatPrice: (price: number) => string;
}

export interface MenuRow {
  name: DirectionalText;
  price: string;
  /**
   * The description, when shown, followed by one line for each modifier group.
   */
  details: DirectionalText[];
}

interface MenuSection {
  /** Null for the last section, of products without a category. */
  name: DirectionalText | null;
  products: MenuRow[];
}

/** Every text in it is printer-safe. */
export interface MenuDocument {
  businessName: DirectionalText;
  printedAt: string;
  sections: MenuSection[];
  /**
   * Counts products, not categories or modifier options, over all sections.
   */
  itemCount: number;
}

/**
 * Equal sort orders fall back to the name. `toSorted` returns a new array, so the caller's
 * read-only list keeps its order.
 */
function inMenuOrder<T extends { sortOrder: number; name: string }>(entries: readonly T[]): T[] {
  return entries.toSorted((a, b) => a.sortOrder - b.sortOrder || a.name.localeCompare(b.name));
}

/**
 * Filters the products, sorts them once, and then deals them out to the sorted categories. Prices
 * and texts are made printer-safe on the way, so a layout can use the document as it is.
 */
export function buildMenuDocument(
  categories: readonly MenuCategoryInput[],
  products: readonly MenuProductInput[],
  options: MenuOptions,
): MenuDocument {
  const text = (value: string) => directionalText(safePrinterText(value), options.baseDirection);
  const price = (value: number) => safePrinterText(options.formatPrice(figure(value)));
  const categoriesById = indexBy(categories, ({ id }) => id);
  // Gives undefined both for a product without a category and for one whose category id is
  // unknown. The two therefore share the last, nameless section.
  const categoryOf = ({ categoryId }: MenuProductInput) => (categoryId ? categoriesById.get(categoryId) : undefined);

  // The three tests are independent, and each `include` option lifts only its own. An inactive
  // product that is also out of stock needs both `includeInactive` and `includeOutOfStock`.
  const selected = products.filter(
    (product) =>
      (product.isActive || options.includeInactive === true) &&
      (!product.trackInventory || product.stockQuantity > 0 || options.includeOutOfStock === true) &&
      (!product.categoryId || categoryOf(product)?.isActive || options.includeHidden === true),
  );
  const row = ({ description, modifiers = [], ...product }: MenuProductInput): MenuRow => {
    // A group "Milk" with Oat at 0.5 and Soy at 0 becomes "Milk: Oat (…), Soy (…)", each bracket
    // holding the formatted price; a zero price is written out too.
    const groups = (options.includeModifiers ? modifiers : []).map(
      (group) =>
        `${group.name}: ${group.options.map((option) => `${option.name} (${price(option.price)})`).join(', ')}`,
    );
    const details = options.includeDescriptions && description ? [description, ...groups] : groups;
    return { name: text(product.name), price: price(product.price), details: details.map(text) };
  };

  // The key is the category object itself, so the lookup below must use the same objects that
  // `categoriesById` was built from, not copies.
  const productsByCategory = groupBy(inMenuOrder(selected), categoryOf);
  // Inactive categories are kept here on purpose of `includeHidden`: their products then appear
  // under their own heading. The trailing undefined collects the products without a known
  // category.
  const sections = [...inMenuOrder(categories), undefined].map((category) => ({
    name: category ? text(category.name) : null,
    products: (productsByCategory.get(category) ?? []).map(row),
  }));
  return {
    businessName: text(options.businessName),
    printedAt: safePrinterText(options.printedAt),
    sections: sections.filter((section) => section.products.length > 0),
    itemCount: selected.length,
  };
}
