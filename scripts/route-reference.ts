/** Writes `docs/routes.md` from the router tables. */
import { writeFileSync } from 'node:fs';
import { ROUTE_PAGE, renderRoutePage } from './route-page.ts';

writeFileSync(ROUTE_PAGE, renderRoutePage());
