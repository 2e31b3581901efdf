import { sweepRoutes } from './hostile-sweep.ts';

sweepRoutes(4);
