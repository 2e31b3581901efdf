import { getSettingValue } from '../../db/settings/settings-store.ts';

/** What the owner sees in their Drive is named after the shop. */

export function resolveBackupFolderName(): string {
  return withShopName('harbrin_backups');
}

export function resolveMenuFolderName(): string {
  return withShopName('harbrin_menu');
}

export function resolveRemoteFileName(createdAt: string, kind: string): string {
  const time = createdAt.replace(/[:.]/g, '-').replace(/Z$/, '');
  return `${cleanedShopName() || 'mirel'}_backup_${time}_${kind}.db`;
}

export function resolveMenuFileName(shortId: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is being removed
  const name = shopName().replace(/[\\/\u0000-\u001f]+/g, ' ');
  return `${name.trim().slice(0, 100) || 'Store'} - Menu (${shortId}).pdf`;
}

function withShopName(suffix: string): string {
  return [cleanedShopName(), suffix].filter(Boolean).join('_');
}

function cleanedShopName(): string {
  return shopName()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '');
}

function shopName(): string {
  return getSettingValue('business_name') ?? '';
}
