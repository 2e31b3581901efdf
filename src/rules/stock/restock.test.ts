/*
 * Checks how many packs a restock line buys, and that an oversized total is refused, by changing a
 * few fields of one base candidate.
 */
import { expect, it } from 'vitest';
import { computeRestockLine, type RestockCandidate } from './restock.ts';

const candidate: RestockCandidate = {
  kind: 'supply',
  id: 's',
  product_id: null,
  name: 'Flour',
  unit: 'kg',
  stock_quantity: 0,
  low_stock_threshold: null,
  supplier_id: null,
  pack_label: null,
  pack_size: null,
  par_level: null,
  last_pack_cost_cents: null,
  purchase_category: null,
};

// 2.1 / 0.7 comes out just above 3, so without tidying it would buy 4 packs. At -6 with packs of
// 6, one pack only reaches 0, so a second is bought. In the last row par 5 outranks threshold 10,
// and stock 8 needs nothing.
it.each([
  [4, 10, 24, 12, 2, 24],
  [5, 5, null, null, 1, 1],
  [2, 5, null, 6, 1, 6],
  [0, 2.1, null, 0.7, 3, 2.1],
  [-3, null, null, null, 4, 4],
  [-6, null, null, 6, 2, 12],
  [0, null, null, null, 1, 1],
  [8, 10, 5, null, 0, 0],
])('at stock %s, threshold %s, par %s and pack size %s buys %s packs, %s in all', (...row) => {
  const [stock_quantity, low_stock_threshold, par_level, pack_size, packs_to_buy, buy_quantity] = row;
  const line = computeRestockLine({ ...candidate, stock_quantity, low_stock_threshold, par_level, pack_size });
  expect(line).toMatchObject({ packs_to_buy, buy_quantity });
});

it('refuses a total that a double cannot hold exactly', () => {
  const costly = { ...candidate, par_level: 2, last_pack_cost_cents: Number.MAX_SAFE_INTEGER };
  expect(() => computeRestockLine(costly)).toThrow('Restock line total exceeds the supported amount range');
});
