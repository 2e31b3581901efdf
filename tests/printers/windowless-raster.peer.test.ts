import { expect, it } from 'vitest';
import { addProduct } from '../support/menu.ts';
import { connectPrinter } from '../support/printers.ts';
import { line, sell } from '../support/sale.ts';
import { useShop } from '../support/shop.ts';

const shop = useShop();

it('prints foreign tickets, receipts and menus all at once, every band inked', async () => {
  const printer = await connectPrinter(shop.owner);
  const requests: [string, object][] = [['menu', {}]];
  for (const name of ['Борщ', 'Пельмени', 'شاي بالنعناع']) {
    const { order, bill } = await sell(shop.owner, [line(await addProduct(shop.owner, { name }))]);
    requests.push(
      ['kot', { orderId: order.id, items: [{ product_name: name, quantity: 1 }] }],
      ['bill', { billId: bill.id }],
    );
  }
  const answers = await Promise.all(
    requests.map(([what, body]) => shop.owner.post(`/api/printers/print-${what}`, body).ok()),
  );

  for (const { warnings } of answers) {
    expect(warnings).toEqual([]);
    const { images, cuts } = await printer.nextPaper();
    expect([images.length > 0, cuts]).toEqual([true, 1]);
    for (const band of images) expect(band.flat().filter(Boolean).length).toBeGreaterThan(50);
  }
});
