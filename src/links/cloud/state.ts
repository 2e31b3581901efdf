/** The link's settings as they were read at one moment. */
export interface CloudConfig {
  server_url: string;
  api_key: string;
  store_id: string;
  pos_id: string;
  pos_hash: string;
  sync_enabled: boolean;
  orders_enabled: boolean;
  reports_enabled: boolean;
  command_polling_enabled: boolean;
  cloud_registration_status: string;
  cloud_deletion_status: string;
  cloud_deletion_outcome: string;
}

interface LinkState {
  /** The configuration under which the timers, the relay and the signed calls run. */
  settings: CloudConfig | null;
  runtimeStarted: boolean;
  shutdownController: AbortController;
  /** True for the whole of one deletion request, during which all other cloud work stops. */
  cloudDeletionInProgress: boolean;
  relayMode: 'disconnected' | 'websocket' | 'http_fallback';
  autoRegisterTimer?: NodeJS.Timeout;
}

/** What more than one module of the link must know. Everything else is private to its module. */
export const link: LinkState = {
  settings: null,
  runtimeStarted: false,
  shutdownController: new AbortController(),
  cloudDeletionInProgress: false,
  relayMode: 'disconnected',
};

export function isShuttingDown(): boolean {
  return link.shutdownController.signal.aborted;
}

/** A deletion or the shutdown may begin during any `await`, so check again after each one. */
export function isHalted(): boolean {
  return link.cloudDeletionInProgress || isShuttingDown();
}

export function assertNoDeletionRunning(): void {
  if (link.cloudDeletionInProgress) throw new Error('Cloud deletion in progress');
}
