/*
 * Joins the channel lists into one table and registers each entry behind the same sender check.
 * The `window-document` message stands apart: it is answered synchronously and has looser rules,
 * because it can arrive before the page has an address to check.
 */
import { type IpcMainEvent, ipcMain } from 'electron';
import { log } from '../../platform/log.ts';
import { liveMainWindow } from '../windows/current.ts';
import { registerRendererDocument } from '../windows/readiness.ts';
import { applicationChannels } from './application-channels.ts';
import { type Channel, failure, SUCCESS, UNAUTHORIZED } from './channel.ts';
import { databaseChannels } from './database-channels.ts';
import { documentChannels } from './document-channels.ts';
import { menuChannels } from './menu-channels.ts';
import { settingsChannels } from './settings-channels.ts';
import {
  isCurrentRendererFrame,
  isEarlyMainWindowSender,
  isTrustedMainWindowSender,
  isTrustedSender,
} from './trust.ts';
import { updateChannels } from './update-channels.ts';
import { windowChannels } from './window-channels.ts';

/**
 * Electron throws on a second handler for the same name, so a name may appear only once across
 * these lists.
 */
const CHANNELS: readonly Channel[] = [
  ...databaseChannels,
  ...windowChannels,
  ...menuChannels,
  ...settingsChannels,
  ...applicationChannels,
  ...documentChannels,
  ...updateChannels,
];

/** Call it once. The main window is looked up for every message, so a new window needs no registration. */
export function registerIpcHandlers(): void {
  // The page is blocked until this has answered.
  ipcMain.on('window-document', (event, nonce: unknown) => {
    // Assigning `returnValue` is what sends the answer to a synchronous message.
    event.returnValue = registerDocument(event, nonce);
  });
  for (const [name, handler, refusal = UNAUTHORIZED] of CHANNELS) {
    ipcMain.handle(name, (event, ...args: unknown[]) => {
      const window = liveMainWindow();
      // A refused sender gets an ordinary result, not a rejection, and the handler never sees its
      // arguments.
      return window && isTrustedMainWindowSender(event) ? handler(args, window) : refusal;
    });
  }
  log.info('[IPC] Handlers registered');
}

function registerDocument(event: IpcMainEvent, nonce: unknown) {
  if (!isCurrentRendererFrame(event)) return failure('Invalid document registration');
  // Either rule is enough here, but the frame check above applies to both.
  if (!isTrustedSender(event) && !isEarlyMainWindowSender(event)) return UNAUTHORIZED;
  return registerRendererDocument(nonce) ? SUCCESS : failure('Invalid document nonce');
}
