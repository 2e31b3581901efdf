import { envText } from './environment.ts';

const CONFIGURATION = {
  server: ['PORT', '3001'],
  kds: ['KDS_PORT', '3002'],
  serverApp: ['SERVER_APP_PORT', '3003'],
} as const;

export type ListenerName = keyof typeof CONFIGURATION;
export type Ports = Record<ListenerName, number>;

const bound: Partial<Ports> = {};

/** The port that the listener tries first; 0 asks for any free one. A value that is no port fails the bind. */
export function configuredPort(listener: ListenerName): number {
  const [variable, fallback] = CONFIGURATION[listener];
  return Number.parseInt(envText(variable) ?? fallback, 10);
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
