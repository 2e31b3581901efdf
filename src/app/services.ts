/** Something that runs beside the requests. Both operations are idempotent, and `stop` is safe without a start. */
export interface Service {
  /** Arms the service's timers. Only the printer's start is awaited. */
  start?(): unknown;
  stop?(): unknown;
  /** Told at the moment a shutdown is requested, long before the service's own turn to stop. */
  onShutdownRequested?(): void;
}

/** Started once the main listener is bound, and stopped, without waiting, just before it closes. */
export const LISTENER_COMPANIONS = [
  'scheduled orders',
  'wallet cards',
  'support snapshot',
  'remote support',
  'support Telegram',
] as const;

/** Started after the main listener. Each is a step of the shutdown, under this name and in this order. */
export const BACKGROUND_SERVICES = [
  'cloud sync',
  'telemetry',
  'posthog',
  'Google Drive',
  'local backup',
  'Telegram',
  'support Telegram',
] as const;

/** The last three have places of their own in `register.ts` and `shutdown.ts`. */
export type ServiceName =
  | (typeof LISTENER_COMPANIONS)[number]
  | (typeof BACKGROUND_SERVICES)[number]
  | 'WhatsApp'
  | 'printer'
  | 'raster surface';

/** One row a service. The lists above give the order, so the order of the rows means nothing. */
export const SERVICES: Readonly<Partial<Record<ServiceName, Service>>> = {};
