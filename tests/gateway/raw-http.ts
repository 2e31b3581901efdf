import { once } from 'node:events';
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';

/** Sends a request line and headers exactly as given, which `fetch` would tidy up, and gives the whole answer. */
export async function rawRequest(port: number, requestLine: string, headers: Record<string, string> = {}) {
  const socket = connect(port, '127.0.0.1');
  await once(socket, 'connect');
  const fields = Object.entries({ Host: 'localhost', Connection: 'close', ...headers });
  socket.write(`${requestLine} HTTP/1.1\r\n${fields.map(([name, value]) => `${name}: ${value}\r\n`).join('')}\r\n`);
  const answer = await text(socket);
  return { status: Number(answer.split(' ')[1]), answer };
}

/** The headers of a visitor who comes through a tunnel that ends on this machine. */
export const from = (address: string) => ({ 'x-forwarded-for': address });
