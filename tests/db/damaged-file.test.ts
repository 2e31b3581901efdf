import { writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { closeDatabase, getDatabase } from '../../src/db/connection.ts';
import { initDatabase } from '../../src/db/open.ts';
import { getDbPath } from '../../src/db/paths.ts';
import { one, sqlValue } from '../../src/db/sql.ts';
import { useRegister } from '../support/register.ts';

const register = useRegister();

function reopenWith(content: Buffer): void {
  closeDatabase();
  writeFileSync(getDbPath(), content);
  initDatabase();
}

it('runs on a file with an overwritten page, and says so until a sound one is opened', async () => {
  const sound = getDatabase().serialize();
  const page = one(sqlValue<number>("SELECT rootpage FROM sqlite_master WHERE name = 'products'").get());
  const size = one(sqlValue<number>('PRAGMA page_size').get());

  reopenWith(Buffer.from(sound).fill(0xff, (page - 1) * size, page * size));
  expect(await register.anonymous.get('/api/health')).toMatchObject({
    status: 503,
    body: { db: expect.stringMatching(/^Database integrity error: ./) },
  });

  reopenWith(sound);
  await register.anonymous.get('/api/health').ok();
});
