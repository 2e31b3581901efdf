import { envText } from './environment.ts';
import { StartupError } from './startup-error.ts';

const CONFIGURATION = {
  server: ['PORT', '3001'],
  kds: ['KDS_PORT', '3002'],
  serverApp: ['SERVER_APP_PORT', '3003'],
} as const;

export type ListenerName = keyof typeof CONFIGURATION;
export type Ports = Record<ListenerName, number>;

const HIGHEST_PORT = 65535;

const bound: Partial<Ports> = {};

/** The environment variable that sets the listener's port. */
export function portVariable(listener: ListenerName): string {
  return CONFIGURATION[listener][0];
}

/** The port that the listener tries first; 0 asks for any free one. */
export function configuredPort(listener: ListenerName): number {
  const [variable, fallback] = CONFIGURATION[listener];
  const value = envText(variable) ?? fallback;
  const port = Number.parseInt(value, 10);
  if (port >= 0 && port <= HIGHEST_PORT) return port;
  throw new StartupError(
    `${variable} is "${value}", which is no port. Set it to a number up to ${HIGHEST_PORT}, and start again.`,
  );
}

export function setBoundPort(listener: ListenerName, port: number): void {
  bound[listener] = port;
}

const activePort = (listener: ListenerName) => bound[listener] ?? configuredPort(listener);

export const getServerPort = () => activePort('server');
export const getKdsPort = () => activePort('kds');
export const getServerAppPort = () => activePort('serverApp');

export function getPorts(): Ports {
  return { server: getServerPort(), kds: getKdsPort(), serverApp: getServerAppPort() };
}
