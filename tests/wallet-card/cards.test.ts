import { describe, expect, it } from 'vitest';
import { getSettingValue } from '../../src/db/settings/settings-store.ts';
import { walletCardIssuer } from '../../src/links/wallet-card/card-issue.ts';
import { triggerWalletCardSync } from '../../src/links/wallet-card/sync.ts';
import { handleSignupMessage } from '../../src/shop/customers/signup/dialogue.ts';
import { storeCustomer } from '../customers/fixtures.ts';
import { addCustomer, giveStamps } from '../support/customers.ts';
import { REPLACEMENTS } from '../support/replacements.ts';
import { rowsOf } from '../support/rows.ts';
import { startCardService, useWalletShop } from './service-stand-in.ts';

const shop = useWalletShop();

const status = () => shop.owner.get('/api/wallet-card').ok();

describe('a card from the counter', () => {
  const serialOf = (holder: string) => holder.padEnd(16, '0');
  const issued = (id: string, program_id = 'p1') => ({
    type: 'pass.issued',
    data: { pass: { serial: serialOf(id), program_id }, customer: { id } },
  });
  const scan = async (holder: string) =>
    (await shop.owner.post('/api/customers/scan-code', { code: serialOf(holder) })).body;

  it('is linked to its holder, whom its serial then identifies', async () => {
    await shop.owner.put('/api/settings/loyalty', { welcome_bonus: 50 }).ok();
    storeCustomer('known', '0555 111 222', { name: 'Till name', is_active: 0 });
    const holders: Record<string, object> = {
      fresh: { phone: '0700123456', full_name: ' ', birth_date: '1992-03-15' },
      old: { phone: '+996555111222', full_name: 'Card name' },
      mute: {},
    };
    const service = await startCardService(shop);
    service.answers.customers = (id: string) => (holders[id] ? { customer: holders[id] } : 404);
    const data = [...['fresh', 'old', 'mute', 'lost'].map((id) => issued(id)), issued('foreign', 'p2'), null];
    service.answers.events = { data, next_after: 6 };
    await service.connect();

    expect((await scan('fresh')).customer).toMatchObject({ name: '+996700123456', birthday: '1992-03-15' });
    expect((await scan('old')).customer).toMatchObject({ id: 'known', name: 'Till name', is_active: 1 });
    expect((await scan('mute')).code).toBe('CARD_CODE_INVALID');
    expect(service.pushes()[0]).toContainEqual(expect.objectContaining({ phone: '+996700123456', points: 50 }));
    expect(rowsOf('wallet_card_unlinked')).toMatchObject([{ reason: 'no_phone' }, { reason: 'customer_missing' }]);

    holders.lost = { phone: '0700123457', full_name: 'Found' };
    service.answers.events = { data: [issued('fresh')] };
    await triggerWalletCardSync();
    expect(service.requestsTo('events').at(-1)?.url.search).toBe('?after=6&limit=50&types=pass.issued');
    expect(service.requests.filter(({ url }) => url.pathname.endsWith('/fresh'))).toHaveLength(1);
    expect((await scan('lost')).customer.name).toBe('Found');
    expect([(await status()).unlinked_cards, getSettingValue('wallet_card_events_after')]).toEqual([1, '6']);
  });

  it.each(REPLACEMENTS)('is not linked by a run that %s has overtaken', async (_name, prepareReplacement) => {
    const service = await startCardService(shop);
    await service.connect();
    const replace = await prepareReplacement(shop);
    service.answers.customers = { customer: { phone: '0700123456' } };
    const held = service.hold('events');
    const run = triggerWalletCardSync();
    const answer = await held;
    await replace();
    answer({ data: [issued('fresh')], next_after: 6 });
    await run;
    expect([rowsOf('customers'), rowsOf('wallet_card_passes'), service.requestsTo('customers')]).toEqual([[], [], []]);
    expect(getSettingValue('wallet_card_events_after')).not.toBe('6');
  });

  it.each([
    [500, 'signups_unreachable', 1],
    [403, 'signups_forbidden', 1],
    [401, 'pos_key_invalid', 0],
  ])('reports a feed that answers %i as %s', async (answer, error, pushes) => {
    const service = await startCardService(shop);
    service.answers.events = answer;
    await service.connect();
    expect((await status()).last_error).toBe(error);
    await giveStamps(shop.owner, await addCustomer(shop.owner, { phone: '0700123456' }), 1);
    await triggerWalletCardSync();
    expect(service.pushes()).toHaveLength(pushes);
  });
});

describe('a card after a sign-up', () => {
  const LINK = 'https://cards.example.invalid/c/1';

  it('is issued once by the follow-up, and comes with the reply from then on', async () => {
    const service = await startCardService(shop);
    await service.connect();
    await shop.owner.put('/api/settings/loyalty-signup', { keyword: 'card', enabled: true }).ok();
    const say = async (text: string) => (await handleSignupMessage('+996700123456', text, walletCardIssuer))[0];
    await say('card');
    const welcome = await say('Aida 15.03.1992');

    expect(await Promise.all([welcome?.followUp?.(), welcome?.followUp?.()])).toEqual([`📲 ${LINK}`, `📲 ${LINK}`]);
    await triggerWalletCardSync();
    expect(service.requestsTo('customers').map(({ body }) => JSON.parse(body.toString()))).toEqual([
      {
        program_id: 'p1',
        phone: '+996700123456',
        full_name: 'Aida',
        birth_date: '1992-03-15',
        consent_pd: { at: new Date().toISOString(), source: 'pellic-whatsapp' },
      },
    ]);
    expect(service.pushes()).toMatchObject([[{ phone: '+996700123456' }]]);

    const again = await say('card');
    expect([again?.text.endsWith(`\n\n📲 ${LINK}`), again?.followUp]).toEqual([true, undefined]);
    expect(walletCardIssuer.walletCardLink(welcome?.customerId ?? '', '+996700123457')).toBeNull();
  });

  it.each([{ card_url: 'http://cards.example.invalid/c/1' }, 500])(
    'gives no link for the answer %j',
    async (answer) => {
      const service = await startCardService(shop);
      await service.connect();
      service.answers.customers = answer;
      const aida = await addCustomer(shop.owner, { phone: '0700123456' });
      expect(await walletCardIssuer.issueWalletCard(aida, aida.phone)).toBeNull();
      await triggerWalletCardSync();
      expect(rowsOf('wallet_card_links')).toEqual([]);
    },
  );
});
