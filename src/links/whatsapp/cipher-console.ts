/** The library's cipher writes straight to the console, takes no logger and has no switch for it. */

/** Lines that start like this print a whole session with its private keys, or a stack that contains phone numbers. */
const REVEALING_LINES = [
  'Closing session:',
  'Opening session:',
  'Removing old closed session:',
  'Session already closed',
  'Session error:',
];

/** Keeps those lines off the console. Every other line passes as it is. */
export function silenceCipherSecrets(): void {
  const reveals = (first: unknown) =>
    typeof first === 'string' && REVEALING_LINES.some((line) => first.startsWith(line));
  for (const level of ['info', 'warn', 'error'] as const) {
    const write = console[level];
    console[level] = (...parts: unknown[]) => (reveals(parts[0]) ? undefined : write(...parts));
  }
}
