import { onTestFinished, vi } from 'vitest';
import type { BackgroundSender } from '../../src/links/background-sender.ts';
import type { Json } from '../support/client.ts';
import { startHttpPeer } from '../support/loopback.ts';

export const TOKEN = '123456:ABCdefGHIjklMNOpqrSTUvwxYZ_-0123';

const BOT_API = 'https://api.telegram.org';

/** A refusal in the Bot API's own form, or "hang" for no answer at all. */
type Scripted = { status: number; description?: string; parameters?: object } | 'ok' | 'hang';

/** The Bot API on loopback. Calls take their answers from `script`, and succeed once it is empty. */
export async function startBotApi() {
  const bot = { script: [] as Scripted[], updates: [] as Json[], messages: [] as Json[] };
  let onArrival: ((release: () => void) => void) | undefined;
  const { origin, requests } = await startHttpPeer(async ({ url, body }, res) => {
    if (onArrival) await new Promise<void>(onArrival);
    const next = url.pathname.startsWith(`/bot${TOKEN}/`) ? (bot.script.shift() ?? 'ok') : { status: 401 };
    if (next === 'hang') return undefined;
    if (next !== 'ok') {
      res.statusCode = next.status;
      return { ok: false, ...next };
    }
    if (url.pathname.endsWith('/sendMessage')) bot.messages.push(JSON.parse(body.toString()));
    return { ok: true, result: url.pathname.endsWith('/getUpdates') ? bot.updates : { username: 'corner_bot' } };
  });
  const realFetch = fetch;
  const routed = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((url, init) => realFetch(String(url).replace(BOT_API, origin), init));
  onTestFinished(() => routed.mockRestore());
  /** Keeps the next call waiting. Resolves, once it has arrived, to the function that lets it through. */
  const hold = () =>
    new Promise<() => void>((arrived) => {
      onArrival = (release) => {
        onArrival = undefined;
        arrived(release);
      };
    });
  return Object.assign(bot, { requests, hold, texts: (): string[] => bot.messages.map((message) => message.text) });
}

/** Stops the sender's own timers and kicks, so that only the runs that a test asks for take place. */
export async function runByHand(sender: BackgroundSender): Promise<void> {
  await sender.runOnce();
  const spies = [vi.spyOn(sender, 'kick'), vi.spyOn(sender, 'kickAfter')].map((spy) =>
    spy.mockImplementation(() => {}),
  );
  await restartWithoutTick(sender);
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore();
  });
}

export async function restartWithoutTick(sender: BackgroundSender): Promise<void> {
  await sender.stop();
  const tick = vi.spyOn(globalThis, 'setInterval');
  sender.start();
  clearInterval(tick.mock.results[0]?.value);
  tick.mockRestore();
}
