/** The library's cipher writes straight to the console, takes no logger and has no switch for it. */

/** After these words come a whole session, private keys included, or a stack whose frames are named for phone numbers. */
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
