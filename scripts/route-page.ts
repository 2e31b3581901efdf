import { isOpen } from '../src/api/http/require-auth.ts';
import { groupBy } from '../src/rules/lists.ts';
import { type ListedRoute, listRoutes } from './route-list.ts';

export const ROUTE_PAGE = new URL('../docs/routes.md', import.meta.url);

const INTRODUCTION = `# Routes

Made from the router tables by \`npx tsx scripts/route-reference.ts\`; do not edit it by hand.

A caller signs in with \`POST /api/auth/login\` and sends the token as \`Authorization: Bearer <token>\`. The last column
says what is demanded ahead of the handler:

- *signed in*: any active member of staff.
- *open*: nothing. The route may still want a proof of its own, such as a token, a PIN or a call from this computer.
- Anything else names permissions. \`src/rules/access/permissions.ts\` says which roles hold them by default.

A handler may demand more, depending on what it is asked to do: cancelling and restoring an order line are judged there
altogether.

The main and the kitchen listener also serve the kitchen WebSocket at \`/kds\`. Its first message, due within five seconds,
signs the screen in: \`{"type": "auth", "token": "<token>"}\`.`;

const SECTIONS: Record<ListedRoute['listener'], string> = {
  server: '## Main listener (port 3001)',
  kds: '## Kitchen listener (port 3002)',
  serverApp: `## Server App listener (port 3003)

All but the first five are relayed to the same route of the main listener, whose permissions then apply as well.`,
};

const SAMPLE_ID = '00000000-0000-4000-8000-000000000000';

export function renderRoutePage(): string {
  const listeners = groupBy(listRoutes(), (route) => route.listener);
  const blocks = [...listeners].flatMap(([listener, routes]) => [SECTIONS[listener], ...tablesByMount(routes)]);
  return `${[INTRODUCTION, ...blocks].join('\n\n')}\n`;
}

function tablesByMount(routes: readonly ListedRoute[]): string[] {
  return [...groupBy(routes, (route) => route.mount)]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .flatMap(([mount, mounted]) => [...(mount ? [`### ${mount}`] : []), table(mounted)]);
}

function table(routes: readonly ListedRoute[]): string {
  const rows = routes.map((route) => `| ${route.method} | \`${route.path}\` | ${demandsOf(route)} |`);
  return ['| Method | Path | Needs |', '|---|---|---|', ...rows].join('\n');
}

function demandsOf({ listener, method, path, permissions }: ListedRoute): string {
  const anyOf = (ids: readonly string[]) => ids.map((id) => `\`${id}\``).join(' or ');
  if (permissions.length > 0) return permissions.map(anyOf).join(' and ');
  const isGated = listener === 'server' && !isOpen(method, path.replace(/:\w+/g, SAMPLE_ID).toLowerCase());
  return isGated ? '*signed in*' : '*open*';
}
