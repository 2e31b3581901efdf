import { type Fields, fieldsOf, isList, toText } from '../../../rules/fields.ts';
import { admittedUnlessHalted } from '../background.ts';
import { assertAccepted, readAnswer } from '../network.ts';
import { markError } from '../settings.ts';
import { signedFetch, signedPost } from '../signed-request.ts';
import { isHalted, link } from '../state.ts';
import { answerCommand } from './run.ts';

/** Exists while a poll runs. */
let commandPollAbortController: AbortController | undefined;

/** Fetches the waiting commands and answers them one by one. The first failed request ends the poll. */
export function pollCommands(): Promise<void> {
  return admittedUnlessHalted(async () => {
    if (commandPollAbortController || !link.settings?.command_polling_enabled || !link.settings.api_key) return;
    commandPollAbortController = new AbortController();
    const { signal } = commandPollAbortController;
    try {
      await poll(signal);
    } catch (error) {
      if (!signal.aborted) markError(error);
    } finally {
      commandPollAbortController = undefined;
    }
  });
}

export function abortCommandPoll(): void {
  commandPollAbortController?.abort();
}

async function poll(signal: AbortSignal): Promise<void> {
  const response = await signedFetch('/api/pos/commands?limit=5', { signal });
  const { commands } = await readAnswer(response, signal);
  assertAccepted(response, 'command poll failed');
  for (const command of isList(commands) ? commands.map(fieldsOf) : []) {
    if (isHalted() || signal.aborted) return;
    await executeCommand(command, signal);
  }
}

async function executeCommand(command: Fields, signal: AbortSignal): Promise<void> {
  const path = `/api/pos/commands/${encodeURIComponent(toText(command.id))}/result`;
  assertAccepted(await signedPost(path, answerCommand(command), { signal }), 'command result failed');
}
