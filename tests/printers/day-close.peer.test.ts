import { expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { addProduct } from '../support/menu.ts';
import { connectPrinter } from '../support/printers.ts';
import { line, sell } from '../support/sale.ts';
import { closeDay } from '../support/shift.ts';
import { useShop } from '../support/shop.ts';
import { printOnPaper } from '../support/thermal-paper.ts';

const shop = useShop();

const inkWide = (rows: number[][]) => Math.max(...rows.map((row) => row.lastIndexOf(1))) + 1;

it.each([
  ['ES', 'EUR', 'es', 'Café con leche', 'cols-42', 512],
  ['TH', 'THB', 'th', 'ชาเย็น', 'cols-32', 384],
  ['EG', 'EGP', 'ar', 'شاي بالنعناع', 'cols-42', 512],
  ['IN', 'INR', 'hi', 'मसाला चाय', 'cols-32', 384],
  ['CN', 'CNY', 'zh', '珍珠奶茶', 'cols-42', 512],
])(
  'prints the day close and a payment ticket of a shop in %s, every amount on the paper',
  async (country, currency, language, dish, paper_width, headDots) => {
    upsertSettings({ country, currency, language });
    const printer = await connectPrinter(shop.owner, { paper_width });
    const { order } = await sell(shop.owner, [line(await addProduct(shop.owner, { name: dish }))]);
    const { id } = await closeDay(shop.owner, 500);

    for (const [path, body] of [
      [`/api/cash-closures/${id}/print`, {}],
      ['/api/printers/print-payment-ticket', { orderId: order.id }],
    ] as const) {
      expect(await shop.owner.post(path, body).ok()).toMatchObject({ success: true, warnings: [] });
      const job = await printer.nextJob();
      const paper = printOnPaper(job, { headDots });
      expect(paper).toEqual(printOnPaper(job));
      const textWide = Number(paper_width.slice(-2)) * 12;
      expect(textWide - Math.max(...paper.images.map(inkWide))).toBeOneOf([0, 1, 2, 3, 4]);
      expect(paper.text.join('\n')).not.toContain('[UNSUPPORTED]');
    }
  },
);
