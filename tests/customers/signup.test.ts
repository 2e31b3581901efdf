import { describe, expect, it } from 'vitest';
import { upsertSettings } from '../../src/db/settings/settings-store.ts';
import { walletCardIssuer } from '../../src/links/wallet-card/card-issue.ts';
import { handleSignupMessage } from '../../src/shop/customers/signup/dialogue.ts';
import { clock } from '../support/clock.ts';
import { addCustomer, enableStampCard, giveStamps } from '../support/customers.ts';
import { rowsOf } from '../support/rows.ts';
import { useShop } from '../support/shop.ts';
import { BISHKEK } from './fixtures.ts';

const SETTINGS = '/api/settings/loyalty-signup';
const PHONE = '+996700123456';
const ASK_NAME = 'Hello! Send your name and birthday, for example: Aida 15.03.1992. The date is optional.';
const NAME_INVALID = 'Please write your name in letters, for example: Aida 15.03.1992.';

const shop = useShop({ setup: BISHKEK });

const save = (settings: object) => shop.owner.put(SETTINGS, settings);
const turnOn = () => save({ keyword: ' Bonus ', enabled: true }).ok();
const say = (text: string, phone = PHONE) => handleSignupMessage(phone, text, walletCardIssuer);
const answerTo = async (text: string) => (await say(text))[0]?.text;

describe('settings', () => {
  it.each([
    [{ keyword: 5 }, 'keyword must be text'],
    [{ keyword: '🎁!' }, 'keyword must be 1-30 characters'],
    [{ keyword: 'ok', messages: null }, 'messages must be an object'],
    [{ messages: { welcome: ' ' } }, 'welcome must be 1-600 characters'],
    [{ guestLanguage: 'xx' }, 'guestLanguage must be one of the app languages'],
    [{ enabled: 'true' }, 'enabled must be true or false'],
    [{ guestLanguage: 'ky', enabled: true }, 'Set a keyword before turning the bot on'],
  ])('refuses %j and stores nothing', async (settings, error) => {
    const before = await shop.owner.get(SETTINGS).ok();
    expect(await save(settings)).toMatchObject({ status: 400, body: { error } });
    expect(await shop.owner.get(SETTINGS).ok()).toEqual(before);
  });

  it('lets the default texts follow the programme until one text is saved', async () => {
    expect(await turnOn()).toMatchObject({ enabled: true, keyword: 'Bonus', messagesSaved: false });
    const saved = await save({ messages: { askName: 'Who is {name}? ' } }).ok();
    await enableStampCard(shop.owner);
    expect(await shop.owner.get(SETTINGS).ok()).toEqual({ ...saved, messagesSaved: true });
    expect(await answerTo('bonus')).toBe('Who is {name}? ');
  });
});

describe('dialogue', () => {
  it('enrols a guest once, and quotes the terms with the card', async () => {
    expect(await say('bonus')).toEqual([]);
    await turnOn();
    await enableStampCard(shop.owner);
    await shop.owner.put('/api/settings/loyalty', { welcome_bonus: 100, global_cashback_percent: 2.5 }).ok();
    expect(await say('Aida')).toEqual([]);
    expect(await answerTo('БОНУС!')).toBe(ASK_NAME);

    const [[card], second] = await Promise.all([say('меня зовут аида 15.03.92'), say('Someone else')]);
    expect(second).toEqual([]);
    expect(rowsOf('customers')).toMatchObject([{ id: card?.customerId, phone: PHONE, birthday: '1992-03-15' }]);
    expect(rowsOf('loyalty_ledger')).toMatchObject([{ amount: 100 }]);
    expect(card?.text.replace(/99 \d{4} \d{4}/, '#')).toBe(
      'Done, Аида! Your card: #. Every 6th drink is on us. Sign-up bonus: 100. ' +
        '2,5% back in bonuses on every purchase. At the till just tell us your phone number.',
    );
    expect(card?.image?.subarray(1, 4).toString()).toBe('PNG');
    expect(await card?.followUp?.()).toBeNull();
  });

  it('quotes half a percent also where money has no decimals', async () => {
    upsertSettings({ currency: 'KRW' });
    await turnOn();
    await shop.owner.put('/api/settings/loyalty', { welcome_bonus: 100, global_cashback_percent: 2.5 }).ok();
    await say('bonus');
    expect(await answerTo('Aida')).toContain('Sign-up bonus: 100. 2,5% back');
  });

  it('gives up after two unreadable replies or half an hour', async () => {
    await turnOn();
    const answers = [];
    for (const text of ['bonus', '1', '😀', 'Aida', 'bonus']) answers.push(await answerTo(text));
    expect(answers).toEqual([ASK_NAME, NAME_INVALID, undefined, undefined, ASK_NAME]);
    clock.advance({ minutes: 30 });
    expect(await answerTo('?')).toBe(NAME_INVALID);
    clock.advance({ minutes: 30, seconds: 1 });
    expect([await say('Aida'), rowsOf('customers')]).toEqual([[], []]);
  });

  it("sends a member's card at most once in ten minutes", async () => {
    await turnOn();
    await enableStampCard(shop.owner);
    await giveStamps(shop.owner, await addCustomer(shop.owner, { phone: PHONE }), 7);
    const replies = (await Promise.all([say('bonus'), say('bonus')])).flat();
    expect(replies).toHaveLength(1);
    expect(replies[0]?.text).toContain('Stamps: 2 of 5. Free drinks waiting for you: 1. Your bonus balance: 0.');
    clock.advance({ minutes: 9, seconds: 59 });
    expect([await say('bonus'), await say('Thanks')]).toEqual([[], []]);
    clock.advance({ seconds: 1 });
    expect(await answerTo('bonus')).toMatch(/^Welcome back, Aida!/);
    clock.advance({ days: -1 });
    expect(await answerTo('bonus')).toMatch(/^Welcome back, Aida!/);
  });

  it('brings a deleted customer back under the new name, with the old birthday and no bonus', async () => {
    await turnOn();
    const { id } = await addCustomer(shop.owner, { phone: PHONE, birthday: '1990-01-01' });
    await shop.owner.delete(`/api/customers/${id}`).ok();
    await shop.owner.put('/api/settings/loyalty', { welcome_bonus: 100 }).ok();
    expect(await answerTo('bonus')).toBe(ASK_NAME);
    await say('Bermet 10.03.1995');
    expect(rowsOf('customers')).toMatchObject([{ id, name: 'Bermet', is_active: 1, birthday: '1990-01-01' }]);
    expect(rowsOf('loyalty_ledger')).toEqual([]);
  });

  it('keeps the dialogue open when the sender has no valid number', async () => {
    await turnOn();
    await say('bonus', '+9961');
    await expect(say('Aida', '+9961')).rejects.toThrow('WhatsApp sender phone could not be parsed');
    expect(rowsOf('loyalty_signup_sessions')).toMatchObject([{ step: 'name' }]);
  });
});
