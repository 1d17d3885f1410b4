/** A run of Load the Brain that is under way. */
export interface BrainLoadRun {
  /** The slug of the client's brain. */
  client: string;
  /** Null while it starts. */
  runId: string | null;
}

const running = new Map<() => Promise<void>, BrainLoadRun>();
let isStopping = false;

/** Notes a run with the way to stop it, which also has to work while the run starts. */
export function trackRun(
  stop: () => Promise<void>,
  client: string,
): { started(runId: string): void; done(): void } {
  running.set(stop, { client, runId: null });
  return {
    started: (runId) => void running.set(stop, { client, runId }),
    done: () => void running.delete(stop),
  };
}

export function activeRuns(): BrainLoadRun[] {
  return [...running.values()].map((run) => ({ ...run }));
}

/** Lets no new run start and resolves when those under way have stopped. */
export async function stopRuns(): Promise<void> {
  isStopping = true;
  await Promise.all([...running.keys()].map((stop) => stop()));
}

export function isShuttingDown(): boolean {
  return isStopping;
}

/** The desktop stops and boots a server more than once in one process. */
export function allowRuns(): void {
  isStopping = false;
}
