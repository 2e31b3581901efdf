import { deleteSecureFile, readSecureFile, secureFileExists, writeSecureFile } from '../../platform/secure-file.ts';
import { isBotToken } from './bot-api.ts';
import { TelegramError } from './errors.ts';

/** Outside the database, so that no backup or export ever holds the token. */
const TOKEN_FILE = 'telegram-bot-token.enc';

type StoredToken = { state: 'stored'; token: string } | { state: 'missing' | 'unreadable'; token: null };

export function readBotToken(): StoredToken {
  if (!secureFileExists(TOKEN_FILE)) return { state: 'missing', token: null };
  const token = readSecureFile(TOKEN_FILE)?.trim() ?? '';
  return isBotToken(token) ? { state: 'stored', token } : { state: 'unreadable', token: null };
}

export function requireBotToken(): string {
  const { state, token } = readBotToken();
  if (state === 'stored') return token;
  if (state === 'missing') throw new TelegramError(409, 'token_missing', 'Save the bot token first');
  const message = 'The saved bot token cannot be decrypted on this device. Paste it again.';
  throw new TelegramError(409, 'token_unreadable', message);
}

export function writeBotToken(token: string): void {
  writeSecureFile(TOKEN_FILE, token);
}

export function deleteBotToken(): void {
  deleteSecureFile(TOKEN_FILE);
}
