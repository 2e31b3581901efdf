import { sweepRoutes } from './hostile-sweep.ts';

sweepRoutes(3);
