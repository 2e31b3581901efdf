import { seam } from '../../../platform/seam.ts';

/** Where Google is reached, and how long it may take to answer. */
export interface GoogleEndpoints {
  readonly authorization: string;
  /** Exchanges, refreshes and revokes tokens. */
  readonly oauth: string;
  readonly identity: string;
  readonly api: string;
  readonly viewer: string;
  readonly requestTimeoutMs: number;
}

const DRIVE_REQUEST_TIMEOUT_MS = 30_000;

export const PUBLIC_GOOGLE: GoogleEndpoints = {
  authorization: 'https://accounts.google.com',
  oauth: 'https://oauth2.googleapis.com',
  identity: 'https://openidconnect.googleapis.com',
  api: 'https://www.googleapis.com',
  viewer: 'https://drive.google.com',
  requestTimeoutMs: DRIVE_REQUEST_TIMEOUT_MS,
};

/** Handed in by the wiring and never read from a setting: a restored database must not be able to redirect tokens. */
export const googleEndpoints = seam<GoogleEndpoints>("Google's endpoints");
