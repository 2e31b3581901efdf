import { expect, it } from 'vitest';
import {
  extractTriggerRule,
  normalizeWhatsAppAutomationConfig as normalize,
  patchAutomationConfig,
  ruleOf,
} from './automation-config.ts';
import { celebratedDates, isBirthdayGiftEligible } from './birthday-window.ts';
import { linkRefusal } from './link-rule.ts';
import { maskPhone, sanitizeLogText } from './log-text.ts';
import { isAutoOptOutText } from './opt-out.ts';
import { buildSampleWhatsAppContext, renderWhatsAppTemplate } from './placeholders.ts';
import { isTimeWithinQuietHours, nextTimeOfDay } from './quiet-hours.ts';

it('falls back piece by piece', () => {
  expect(normalize('{broken')).toEqual(normalize({}));
  const customs = Array.from({ length: 30 }, (_, i) => ({ id: `t${i}`, name: 'N', body: 'B' }));
  const config = normalize({
    templates: [{ id: 'receipt', name: ' ', body: 'x' }, { id: 'winback', name: 'Mine', body: ' Hi ' }, ...customs],
    rules: [
      { trigger: 5, id: 'winback', inactiveDays: 99 },
      { id: 'winback', enabled: true, templateId: 'gone', inactiveDays: 2.5, other: 1 },
      { id: 'winback', inactiveDays: 50 },
    ],
    safety: { quietHoursStart: '7:00', feedbackLink: 'HTTP://example.com/f', maxPerCustomerPerWeek: 400 },
  });
  expect(config.templates).toHaveLength(25 + 9);
  expect([config.templates[0]?.body, config.templates[25]?.name]).toEqual(['Hi', 'Digital Receipt']);
  expect(ruleOf(config, 'winback')).toEqual({
    id: 'winback',
    trigger: 'winback',
    enabled: true,
    templateId: 'winback',
    inactiveDays: 3,
  });
  expect(config.safety).toMatchObject({
    quietHoursStart: '22:00',
    feedbackLink: 'https://example.com/f',
    maxPerCustomerPerWeek: 50,
  });
  const days = [0, 400, 'abc', null, ' 7 ', [3]].map(
    (inactiveDays) => ruleOf(normalize({ rules: [{ id: 'winback', inactiveDays }] }), 'winback').inactiveDays,
  );
  expect(days).toEqual([1, 365, 14, 1, 7, 14]);
});

it('patches rules whole, safety by field and templates as a list', () => {
  const stored = normalize({
    templates: [{ id: 'mine', name: 'N', body: 'B' }],
    rules: [
      { id: 'nth_visit', nthVisit: 10 },
      { id: 'winback', enabled: true },
    ],
    safety: { feedbackLink: 'example.com' },
  });
  const patched = patchAutomationConfig(stored, {
    rules: [{ trigger: 'nth_visit', enabled: true }],
    safety: { quietHoursEnabled: false },
  });
  expect([ruleOf(patched, 'nth_visit').nthVisit, ruleOf(patched, 'winback').enabled, patched.templates.length]).toEqual(
    [5, true, 11],
  );
  expect(patched.safety).toMatchObject({ quietHoursEnabled: false, feedbackLink: 'https://example.com' });
  expect(patchAutomationConfig(stored, { templates: null }).templates).toHaveLength(10);
  expect(['rule:broadcast:ab', 'rule:winback', 'rule:other', 'u1'].map(extractTriggerRule)).toEqual([
    'broadcast',
    'winback',
    null,
    null,
  ]);
});

it('renders in one pass, drops the lines of zeros and tidies', () => {
  const body = '{customer_name} {name} {total}\n+{points_earned}\n{stamps_earned}\n\n\n{points_balance}';
  const values = { customer_name: '{store_name}', store_name: 'X', points_earned: 0, points_balance: 1234.567 };
  const options = { locale: 'de-DE', omitLinesWhenZero: ['points_earned', 'stamps_earned'] } as const;
  expect(renderWhatsAppTemplate(body, values, options)).toBe('{store_name} {name}\n\n1.234,57');
  const preview = buildSampleWhatsAppContext({ store_name: 'Mine', customer_name: ' ' });
  expect(renderWhatsAppTemplate('{customer_name} at {store_name}', preview)).toBe('Alex at Mine');
});

it('knows a stop word only at the start of a short message', () => {
  const stops = ['STOP', 'ＳＴＯＰ', 'Stop, please!', 'stop it now', 'Opt-out', 'Стоп', "to'xtat", 'To’xtat', 'тоқта'];
  expect(stops.filter((text) => !isAutoOptOutText(text))).toEqual([]);
  expect(['please stop', 'stop sending me these', 'stopped', 'opt', '!!', 5].filter(isAutoOptOutText)).toEqual([]);
});

it('reads the quiet window and its end by the store’s clock', () => {
  const quiet = (start: string, end: string) =>
    ['22:00', '08:59', '09:00', '21:59', '9:00'].filter((time) => isTimeWithinQuietHours(time, start, end));
  expect([quiet('22:00', '09:00'), quiet('09:00', '22:00'), quiet('09:00', '09:00')]).toEqual([
    ['22:00', '08:59'],
    ['09:00', '21:59'],
    [],
  ]);
  // The clocks go forward in this night.
  expect(nextTimeOfDay('09:00', Date.parse('2026-03-08T04:30Z'), 'America/New_York')).toBe('2026-03-08 13:00:00');
  expect(nextTimeOfDay('15:00', Date.parse('2026-03-08T08:00Z'), 'Asia/Bishkek')).toBe('2026-03-08 09:00:00');
});

it('celebrates 29 February on the 28th, and gives no gift for a fresh birthday', () => {
  expect(celebratedDates(Date.parse('2026-03-02T12:00Z'), 'UTC').get('02-29')).toBe('2026-02-28');
  expect(celebratedDates(Date.parse('2028-02-28T12:00Z'), 'UTC').has('02-29')).toBe(false);
  const eligible = (created: string, set: string | null) => isBirthdayGiftEligible(created, set, '2026-05-31', 'UTC');
  expect([
    eligible('2026-05-01 00:00:00', null),
    eligible('2026-05-01 00:00:01', null),
    eligible('2026-01-01 00:00:00', '2026-05-21 00:00:00'),
    eligible('unknown', null),
  ]).toEqual([true, false, false, false]);
});

it.each([
  ['bit.ly/x and (https://a.bit.ly/x)', null],
  ['HTTPS://Bit.ly/x http://example.com', 'Refusing URL shortener link: bit.ly'],
  ['(http://example.com/a) https://t.co/x', 'Refusing non-HTTPS link: http://example.com/a'],
  ['https://[', 'Refusing unparseable URL: https://['],
])('judges the links of %s', (text, refusal) => expect(linkRefusal(text)).toBe(refusal));

it('keeps numbers, links and credentials out of the log', () => {
  expect(['', '1234', '12345', '+996700123456'].map(maskPhone)).toEqual([
    null,
    '[redacted-number]',
    '+*2345',
    '+********3456',
  ]);
  expect(
    sanitizeLogText(
      new Error('https://x.example/?a=1 +1 (212) 555-0101 "password": "a \\" b", Authorization: Bearer abc'),
    ),
  ).toBe('[redacted-url] [redacted-number] "password": [redacted], Authorization: [redacted]');
  expect(sanitizeLogText('x'.repeat(300))).toHaveLength(240);
});
