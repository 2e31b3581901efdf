/** The native file dialogs. They have no parent window, and return null when cancelled. */
import { join } from 'node:path';
import { dialog, type FileFilter } from 'electron';
import { host } from '../platform/host.ts';

export const DATABASE_FILES: FileFilter = { name: 'SQLite Database', extensions: ['db'] };
export const PDF_FILES: FileFilter = { name: 'PDF', extensions: ['pdf'] };

/**
 * Without a documents folder the result is the bare file name: `join('', 'report.pdf')` gives
 * `report.pdf`.
 */
export function inDocumentsFolder(fileName: string): string {
  return join(host().documentsDir ?? '', fileName);
}

export async function chooseDatabaseFile(): Promise<string | null> {
  const { canceled, filePaths } = await dialog.showOpenDialog({ filters: [DATABASE_FILES], properties: ['openFile'] });
  // An empty list gives null as well, since its first entry is undefined.
  return (!canceled && filePaths[0]) || null;
}

export async function chooseWhereToSave(fileName: string, filter: FileFilter): Promise<string | null> {
  const options = { defaultPath: inDocumentsFolder(fileName), filters: [filter] };
  const { canceled, filePath } = await dialog.showSaveDialog(options);
  // An empty path counts as no choice, so a caller gets either a usable path or null.
  return (!canceled && filePath) || null;
}
