/*
 * Fetches one report through the API, by its path below `/api/reports/`.
 */
import type { Client, Json } from './client.ts';

export const report = (by: Client, path: string): Promise<Json> => by.get(`/api/reports/${path}`).ok();
