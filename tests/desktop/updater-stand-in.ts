/*
 * Stands in for electron-updater without a network. A check opens a request, and the test's answer
 * or failure turns into the events that the app listens for.
 */
import { EventEmitter } from 'node:events';
import { CancellationToken } from 'electron-updater/out/types.js';
import { vi } from 'vitest';

/** An updater whose feed is the test: each request stays open until the test answers it. */
export function createUpdater() {
  const requests: { token?: CancellationToken; answer(version: string): void; fail(error: Error): void }[] = [];
  let channel: string | null = null;

  class Updater extends EventEmitter {
    /**
     * Starts as true, so a test can tell that the app has switched it off.
     */
    autoDownload = true;
    autoInstallOnAppQuit = true;
    allowPrerelease = false;
    allowDowngrade = false;
    quitAndInstall = vi.fn();
    /**
     * Stays pending until the token is cancelled, which rejects it; progress and completion are
     * emitted by the tests.
     */
    downloadUpdate = vi.fn((token: CancellationToken) => token.createPromise(() => {}));
    httpExecutor = {
      request: (_options: object, token?: CancellationToken) =>
        new Promise<string>((answer, fail) => requests.push({ token, answer, fail })),
    };

    get channel() {
      return channel;
    }

    /** As the real one: it cannot be unset, and setting it allows downgrades. */
    set channel(value: string | null) {
      if (channel !== null && !value) throw new Error('Channel must be a string');
      channel = value;
      this.allowDowngrade = true;
    }

    async checkForUpdates(): Promise<void> {
      this.emit('checking-for-update');
      try {
        // Passes no token, so one found in requests was added by the app.
        const version = await this.httpExecutor.request({});
        // Versions are not compared: 2.4.7 counts as the running one and any other as an update.
        this.emit(version === '2.4.7' ? 'update-not-available' : 'update-available', { version, releaseNotes: 'New' });
      } catch (error) {
        // A failure is reported twice, as an event and as a rejection.
        this.emit('error', error);
        throw error;
      }
    }
  }

  const autoUpdater = new Updater();
  return { autoUpdater, requests, exported: { default: { autoUpdater, CancellationToken } } };
}
