/** The limit for our value: a multiple of the bare tool's value, that value plus a constant, or a fixed maximum. */
export type Aim = { times: number } | { more: number } | { atMost: number };

export interface Measured {
  /** Absent if there is nothing to compare with. */
  bare?: number;
  ours: number;
  /** What was counted. Printed if the row misses its limit. */
  details?: readonly string[];
}

export interface Row {
  path: string;
  /** The bare tool that does the same work, as the table shows it. */
  tool: string;
  unit: "ms" | "kB" | "MB" | "";
  aim: Aim;
  measure(): Promise<Measured>;
}

/** Returns the highest value that our code may have, given the bare tool's. */
export function limitOf(aim: Aim, { bare = 0 }: Measured): number {
  if ("times" in aim) return bare * aim.times;
  return "more" in aim ? bare + aim.more : aim.atMost;
}

export function quantile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((a, b) => a - b);
  const at = Math.min(sorted.length - 1, Math.floor(sorted.length * share));
  return sorted[at] ?? Number.NaN;
}

export const median = (values: readonly number[]) => quantile(values, 0.5);

/** Returns the medians of several rounds. */
export const middleOf = (all: readonly Measured[]): Measured => ({
  bare: median(all.map(({ bare = 0 }) => bare)),
  ours: median(all.map(({ ours }) => ours)),
});

/** Returns the time in milliseconds. */
export async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Runs both functions alternately, so that other load on the machine slows down both. A function that returns a number
 * has measured its time itself.
 */
export async function compareTimes(
  runs: number,
  bare: () => Promise<unknown>,
  ours: () => Promise<unknown>,
): Promise<{ bare: number; ours: number }> {
  const times = { bare: [] as number[], ours: [] as number[] };
  for (let run = 0; run < runs; run++) {
    times.bare.push(await ownTime(bare));
    times.ours.push(await ownTime(ours));
  }
  return { bare: median(times.bare), ours: median(times.ours) };
}

async function ownTime(work: () => Promise<unknown>): Promise<number> {
  let given: unknown;
  const time = await timeOf(async () => {
    given = await work();
  });
  return typeof given === "number" ? given : time;
}
