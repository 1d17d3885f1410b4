/** What a path may take, beside the bare tool that does the same work. */
export type Aim = { times: number } | { more: number } | { atMost: number };

export interface Measured {
  /** Absent where nothing compares. */
  bare?: number;
  ours: number;
  /** What was counted, to be shown when it is too much. */
  details?: readonly string[];
}

export interface Row {
  path: string;
  /** The bare tool. */
  tool: string;
  unit: "ms" | "kB" | "MB" | "";
  aim: Aim;
  measure(): Promise<Measured>;
}

/** The most that a path may take, given what the bare tool took. */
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

/** Of several rounds the middle one. */
export const middleOf = (all: readonly Measured[]): Measured => ({
  bare: median(all.map(({ bare = 0 }) => bare)),
  ours: median(all.map(({ ours }) => ours)),
});

/** In milliseconds. */
export async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Takes turns, so that whatever else loads the machine slows both. Each may give a time of its own. */
export async function sideBySide(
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
