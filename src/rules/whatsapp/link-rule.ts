const URL_SHORTENER_HOSTS = new Set([
  'bit.ly',
  'tinyurl.com',
  't.co',
  'goo.gl',
  'ow.ly',
  'is.gd',
  'buff.ly',
  'rebrand.ly',
  'cutt.ly',
  'shorturl.at',
  'tiny.cc',
]);

const QUOTED_LENGTH = 80;

/** Why the text's first unacceptable link must not be sent, or null. Such links can get an account marked as spam. */
export function linkRefusal(body: string): string | null {
  for (const [link] of body.matchAll(/\bhttps?:\/\/[^\s)]+/gi)) {
    if (!/^https:/i.test(link)) return `Refusing non-HTTPS link: ${link.slice(0, QUOTED_LENGTH)}`;
    if (!URL.canParse(link)) return `Refusing unparseable URL: ${link.slice(0, QUOTED_LENGTH)}`;
    const { hostname } = new URL(link);
    if (URL_SHORTENER_HOSTS.has(hostname)) return `Refusing URL shortener link: ${hostname}`;
  }
  return null;
}
