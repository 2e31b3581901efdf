import { once } from 'node:events';
import { createServer, type RequestListener, type Server } from 'node:http';
import { log } from '../../platform/log.ts';
import { configuredPort, type ListenerName, portVariable, setBoundPort } from '../../platform/ports.ts';
import { createShutdownCancellationError } from '../../platform/shutdown-timeout.ts';
import { StartupError } from '../../platform/startup-error.ts';
import { errorCode } from '../../rules/errors.ts';
import { answerAndTrackRequests } from '../http/request-tracking.ts';
import { closeServerResources, type ServerResources } from './closing.ts';
import { attachKitchenSocket } from './kitchen-upgrade.ts';

const MAX_BIND_ATTEMPTS = 10;

interface ListenerDefinition {
  readonly name: ListenerName;
  /** Names the listener in errors. */
  readonly label: string;
  /** Begins its log lines. */
  readonly tag: string;
  readonly createApp: () => RequestListener;
  /** Only for a listener that serves the kitchen WebSocket: the log line of a handshake that fails. */
  readonly upgradeFailure?: string;
}

/** Starts and stops one HTTP listener. A stop may come at any point during a start. */
export class Listener {
  private resources: ServerResources | undefined;
  private stopped: Promise<void> | undefined;
  private starting: AbortController | undefined;

  constructor(private readonly definition: ListenerDefinition) {}

  /** True from the start call until the stop call, not only while connections are accepted. */
  get isRunning(): boolean {
    return this.resources !== undefined;
  }

  async start(): Promise<void> {
    const { name, label, tag, createApp, upgradeFailure } = this.definition;
    const server = createServer();
    const resources: ServerResources = { server, requests: answerAndTrackRequests(server, createApp()) };
    this.resources = resources;
    this.stopped = undefined;
    this.starting = new AbortController();
    const { signal } = this.starting;

    await this.bind(server, signal).catch((error) => {
      if (!signal.aborted) throw error;
    });
    if (signal.aborted) {
      // The pending attempt to listen may still succeed or fail.
      server.on('error', () => {}).once('listening', () => server.close());
      throw createShutdownCancellationError(label);
    }

    const address = server.address();
    const port = typeof address === 'object' && address ? address.port : configuredPort(name);
    setBoundPort(name, port);
    log.info(`${tag} HTTP server running on http://localhost:${port}`);
    if (upgradeFailure) {
      resources.sockets = attachKitchenSocket(server, `${tag} ${upgradeFailure}`);
      log.info(`${tag} KDS WebSocket running on ws://localhost:${port}/kds`);
    }
  }

  /** Every call gives the promise of the first. */
  stop(): Promise<void> {
    this.stopped ??= this.close();
    return this.stopped;
  }

  private async close(): Promise<void> {
    const { label, tag, upgradeFailure } = this.definition;
    const { resources } = this;
    this.resources = undefined;
    this.starting?.abort();
    if (resources) await closeServerResources(resources, label);
    log.info(`${tag} ${upgradeFailure ? 'HTTP/WebSocket' : 'HTTP'} server stopped`);
  }

  /** Skips ports that are taken or forbidden. */
  private async bind(server: Server, signal: AbortSignal): Promise<void> {
    const { name, tag } = this.definition;
    const basePort = configuredPort(name);
    for (let port = basePort; !signal.aborted; port += 1) {
      try {
        await once(server.listen(port, '0.0.0.0'), 'listening', { signal });
        return;
      } catch (error) {
        const code = errorCode(error);
        const isForbidden = code === 'EACCES';
        if (code !== 'EADDRINUSE' && !isForbidden) throw error;
        if (port + 1 - basePort === MAX_BIND_ATTEMPTS) {
          const message = `${tag} Failed to bind to any port after ${MAX_BIND_ATTEMPTS} attempts starting from ${basePort}`;
          log.error(message);
          const usable = isForbidden ? 'that this user may open (on Linux, from 1024 up)' : 'that is free';
          throw new StartupError(`${message}. Set ${portVariable(name)} to a port ${usable}, and start again.`);
        }
        log.info(`${tag} Port ${port} ${isForbidden ? 'forbidden' : 'in use'} (${code}), trying ${port + 1}`);
      }
    }
  }
}
