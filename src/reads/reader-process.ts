/**
 * The register's side of one reader. It is a process and not a thread, because the driver cannot interrupt a running
 * statement: only a process can be stopped at once, and all its memory goes back to the system when it ends.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { log } from '../platform/log.ts';
import { packageRoot } from '../platform/package-root.ts';
import { packFailure, type ReaderCommand, type ReaderMessage, type ReaderReply, unpackFailure } from './protocol.ts';

/** The build puts `reader.js` beside this code. The sources are run through tsx, as the register itself is. */
const ENTRY = import.meta.url.endsWith('.ts')
  ? { file: 'reader.ts', loader: ['--import', 'tsx'], cwd: packageRoot() }
  : { file: 'reader.js', loader: [] };

/** Several times what the longest read needs. Under a higher limit Node collects garbage later, and so uses more. */
const MAX_HEAP_MB = 768;

export class ReaderProcess {
  /** Resolves when the process is gone, and its connection with it. */
  readonly ended: Promise<void>;
  readonly #child: ChildProcess;
  #isUsable = true;
  #onReply?: (reply: ReaderReply) => void;

  constructor() {
    const { file, loader, cwd } = ENTRY;
    // Under Electron, `fork` runs the application's own binary as Node.
    const child = fork(fileURLToPath(new URL(file, import.meta.url)), {
      cwd,
      execArgv: [...loader, `--max-old-space-size=${MAX_HEAP_MB}`],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    this.#child = child;
    child.on('message', (message: ReaderMessage) => {
      if (message.kind === 'log') log[message.level](message.text);
      else this.#onReply?.(message);
    });
    this.ended = new Promise((resolve) => {
      const end = (reason: string) => {
        this.#isUsable = false;
        this.#onReply?.({ kind: 'failed', failure: packFailure(new Error(`The reader process ended: ${reason}`)) });
        resolve();
      };
      child.once('exit', (code, signal) => end(signal ?? `exit code ${code}`));
      // A process that could not be started never exits. Any other error means that it cannot be reached.
      child.on('error', (error) => (child.pid === undefined ? end(error.message) : void this.stop()));
    });
  }

  get isUsable(): boolean {
    return this.#isUsable;
  }

  /** One command at a time. Fails with the reader's own error, or when the process ends first. */
  async ask(command: ReaderCommand): Promise<unknown> {
    if (!this.#isUsable) throw new Error('The reader process has ended');
    const reply = await new Promise<ReaderReply>((resolve) => {
      this.#onReply = resolve;
      this.#child.send(command);
    });
    this.#onReply = undefined;
    if (reply.kind === 'failed') throw unpackFailure(reply.failure);
    return reply.value;
  }

  /** Killing is safe, because a reader never writes to the database. */
  stop(): Promise<void> {
    this.#isUsable = false;
    if (this.#child.pid !== undefined) this.#child.kill('SIGKILL');
    return this.ended;
  }
}
