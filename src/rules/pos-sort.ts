import { isOneOf } from './fields.ts';

/** The orderings the till offers for its category bar and for the items of a category. The screens apply them. */
const POS_CATEGORY_SORTS = ['saved', 'name', 'popular'] as const;
const POS_ITEM_SORTS = ['saved', 'name', 'price_asc', 'price_desc', 'popular'] as const;

export type PosCategorySort = (typeof POS_CATEGORY_SORTS)[number];
export type PosItemSort = (typeof POS_ITEM_SORTS)[number];

export function isPosCategorySort(value: unknown): value is PosCategorySort {
  return isOneOf(POS_CATEGORY_SORTS, value);
}

export function isPosItemSort(value: unknown): value is PosItemSort {
  return isOneOf(POS_ITEM_SORTS, value);
}
