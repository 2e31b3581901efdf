/** Gives its own duration in milliseconds, so that it can leave preparation and tidying out of it. */
export type Trial = () => Promise<number>;

export async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

/** The median of each trial. They take turns, so that other load on the machine affects all of them equally. */
export async function interleaved(rounds: number, warmUps: number, trials: readonly Trial[]): Promise<number[]> {
  const runs = trials.map((trial) => ({ trial, durations: [] as number[] }));
  for (let round = 0; round < warmUps + rounds; round++) {
    for (const { trial, durations } of round % 2 ? runs.toReversed() : runs) durations.push(await trial());
  }
  return runs.map(({ durations }) => median(durations.slice(warmUps)));
}
