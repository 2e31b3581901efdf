import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Express } from 'express';
import { getConfigDir } from '../../db/paths.ts';
import { staticRouteRateLimit } from '../http/rate-limits.ts';

/** Installers that the owner may put into the configuration folder, with their content types. */
const APP_DOWNLOADS = {
  'pellic-android.apk': 'application/vnd.android.package-archive',
  'pellic-windows-setup.exe': 'application/vnd.microsoft.portable-executable',
  'latest.yml': 'text/yaml; charset=utf-8',
};

export function serveDownloads(app: Express): void {
  for (const [fileName, contentType] of Object.entries(APP_DOWNLOADS)) {
    const headers = { 'Content-Type': contentType, 'Cache-Control': 'no-cache' };
    app.get(`/downloads/${fileName}`, staticRouteRateLimit(), (_req, res) => {
      const path = join(getConfigDir(), fileName);
      // The configuration folder usually lies below a dot-folder, such as ".config".
      if (existsSync(path)) res.download(path, fileName, { headers, dotfiles: 'allow' });
      else res.status(404).end();
    });
  }
}
