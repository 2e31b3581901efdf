import { randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { format } from 'node:util';
import { expect, it, onTestFinished, vi } from 'vitest';

const libraryPath = createRequire(import.meta.url).resolve('baileys');
const { ProtocolAddress, SessionCipher, SessionRecord } = createRequire(libraryPath)('libsignal');

const PRIVATE_KEY = 'a-private-key';
const NUMBER = '12125550101';

/** The real cipher, so that a release which words its lines differently is noticed. */
async function useCipher(): Promise<void> {
  const record = new SessionRecord();
  const sessions = Array.from({ length: 41 }, () =>
    Object.assign(SessionRecord.createEntry(), {
      indexInfo: { baseKey: randomBytes(33), closed: -1 },
      currentRatchet: { rootKey: PRIVATE_KEY },
    }),
  );
  for (const session of sessions) {
    record.setSession(session);
    record.closeSession(session);
  }
  record.closeSession(sessions[0]);
  record.removeOldSessions();
  record.openSession(sessions[40]);

  const storage = {
    loadSession: async () => record,
    getOurIdentity: async () => ({ pubKey: randomBytes(33) }),
  };
  const cipher = new SessionCipher(storage, new ProtocolAddress(NUMBER, 0));
  await expect(cipher.decryptWhisperMessage(Buffer.alloc(20))).rejects.toThrow('No matching sessions');
}

it('keeps the cipher’s keys and phone numbers off the console, and nothing else', async () => {
  const lines: string[] = [];
  const record = (...parts: unknown[]) => void lines.push(format(...parts));
  vi.stubGlobal('console', { ...console, log: record, info: record, warn: record, error: record });
  onTestFinished(() => void vi.unstubAllGlobals());

  await useCipher();
  const unfiltered = lines.splice(0).join('\n');
  expect(unfiltered).toContain(PRIVATE_KEY);
  expect(unfiltered).toContain(NUMBER);

  await import('../../src/links/whatsapp/baileys.ts');
  await useCipher();
  console.warn('Closing time:', 22);
  expect(lines).toEqual(['Failed to decrypt message with any known session...', 'Closing time: 22']);
});
