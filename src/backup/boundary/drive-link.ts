import { seam } from '../../platform/seam.ts';

export type DriveTokenState =
  | { readonly kind: 'absent' }
  /** The file cannot be tested for or read, or an earlier write of it had no clear outcome. */
  | { readonly kind: 'unreadable' }
  /** `boundSubject` is null unless the token names both its account and its installation. */
  | { readonly kind: 'stored'; readonly boundSubject: string | null };

/** What the replacement boundary needs from the Google Drive link, which is in a higher layer. */
export interface DriveLink {
  /** A queued operation is executing, or a job is active. */
  isBusy(): boolean;
  isStopping(): boolean;
  /** Aborts the running backup, the queued operations and the jobs, and resolves once all of them have ended. */
  stopWork(): Promise<void>;
  readTokenState(): DriveTokenState;
  removeStagingFiles(): void;
  /** Deletes the token file durably and forgets any trouble in reading it. */
  deleteTokens(): void;
  removeRestoreResult(): void;
  armScheduling(): void;
  /** Runs the link's start again, once a retry has closed the boundary. */
  start(): void;
}

export const driveLink = seam<DriveLink>('the Google Drive link');
