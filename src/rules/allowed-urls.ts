/** Which addresses the process may open or call. None of these throws: what does not parse is refused. */

export const TELEGRAM_API_HOST = 'api.telegram.org';
const WHATSAPP_SHARE_HOST = 'wa.me';

export const LOCAL_HOST_NAMES: readonly string[] = ['localhost', '127.0.0.1', '[::1]'];

export function parseUrl(text: string): URL | null {
  return URL.canParse(text) ? new URL(text) : null;
}

/** Whether the address may open as a window of the application: a blank page, or a page of the main listener. */
export function isAllowedLocalWindowUrl(text: string, port: number, lanAddress?: string): boolean {
  if (text === '' || text === 'about:blank') return true;
  const url = parseUrl(text);
  if (url?.protocol !== 'http:' || hasCredentials(url)) return false;
  const lanHosts = lanAddress ? [lanAddress.includes(':') ? `[${lanAddress}]` : lanAddress] : [];
  return [...LOCAL_HOST_NAMES, ...lanHosts].some((name) => parseUrl(`http://${name}:${port}`)?.origin === url.origin);
}

/** Whether the link may be handed to the system's browser. */
export function isSafeExternalUrl(text: string): boolean {
  const protocol = parseUrl(text)?.protocol;
  return protocol === 'http:' || protocol === 'https:';
}

export function isSafeWhatsAppShareUrl(text: string): boolean {
  const url = httpsUrlOn(WHATSAPP_SHARE_HOST, text);
  return url !== null && /^\/\d*$/.test(url.pathname);
}

/** The bot token is part of the path, so without this check a malformed token could send the call elsewhere. */
export function isTelegramApiUrl(text: string): boolean {
  const url = httpsUrlOn(TELEGRAM_API_HOST, text);
  return url !== null && !url.search && !url.hash && /^\/bot\d{1,20}:[\w-]{20,100}\/[A-Za-z]{1,40}$/.test(url.pathname);
}

function httpsUrlOn(host: string, text: string): URL | null {
  const url = parseUrl(text);
  return url?.protocol === 'https:' && url.host === host && !hasCredentials(url) ? url : null;
}

function hasCredentials(url: URL): boolean {
  return url.username !== '' || url.password !== '';
}

export function withoutTrailingSlashes(path: string): string {
  let end = path.length;
  while (path[end - 1] === '/') end -= 1;
  return path.slice(0, end);
}
