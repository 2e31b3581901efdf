/*
 * Puts mocks in place of socket connects, name lookups and datagram sends, which record their
 * targets in one shared list. Connects and callback lookups for this machine still go to the real
 * functions, kept before the spies replace them.
 */
import dgram from 'node:dgram';
import dns from 'node:dns';
import { syncBuiltinESMExports } from 'node:module';
import { Socket } from 'node:net';
import { vi } from 'vitest';
import { fieldsOf } from '../../src/rules/fields.ts';

const THIS_MACHINE = ['127.0.0.1', '0.0.0.0', '::1', 'localhost'];

/** Lets no connection, name lookup or datagram of this process leave the machine. Gives the list of the attempts. */
export function fenceNetwork(): string[] {
  const attempts: string[] = [];
  const stop = (target: unknown) => {
    attempts.push(String(target));
    return Object.assign(new Error(`getaddrinfo ENOTFOUND ${target}`), { code: 'ENOTFOUND' });
  };

  const { connect } = Socket.prototype;
  vi.spyOn(Socket.prototype, 'connect').mockImplementation(function (this: Socket, ...args: unknown[]) {
    // net hands on its own calls with the arguments in one array, so both forms are flattened:
    // options, or a port and then a host.
    const [first, second] = args.flat();
    const host = fieldsOf(first).host ?? (typeof second === 'string' ? second : 'localhost');
    if (THIS_MACHINE.includes(String(host))) return Reflect.apply(connect, this, args);
    const error = stop(host);
    // The error comes a turn later, so the caller can attach its handlers first.
    setImmediate(() => this.destroy(error));
    return Object.assign(this, { connecting: true });
  });

  const { lookup } = dns;
  vi.spyOn(dns, 'lookup').mockImplementation((name: string, ...rest: unknown[]) => {
    const callback = rest.at(-1);
    if (THIS_MACHINE.includes(name)) Reflect.apply(lookup, dns, [name, ...rest]);
    else if (typeof callback === 'function') process.nextTick(callback, stop(name));
  });
  for (const query of ['lookup', 'resolve4', 'resolve6'] as const) {
    vi.spyOn(dns.promises, query).mockImplementation((name: string) => Promise.reject(stop(name)));
  }
  vi.spyOn(dgram.Socket.prototype, 'send').mockImplementation(() => void stop('a datagram'));

  // Carries the spies over to named imports, which would otherwise keep the real functions.
  syncBuiltinESMExports();
  return attempts;
}
