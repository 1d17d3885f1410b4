/** A run of Load the Brain that is in progress. */
export interface BrainLoadRun {
  /** The slug of the client's brain. */
  client: string;
  /** Null while the run is starting. */
  runId: string | null;
}

const running = new Map<() => Promise<void>, BrainLoadRun>();
let isStopping = false;

/** Registers a run with a function that stops it. That function must also work while the run is starting. */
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

/** Prevents new runs, and resolves when all current ones have stopped. */
export async function stopRuns(): Promise<void> {
  isStopping = true;
  await Promise.all([...running.keys()].map((stop) => stop()));
}

export function isShuttingDown(): boolean {
  return isStopping;
}

/** Allows runs again, because the desktop application can stop and start the server several times in one process. */
export function allowRuns(): void {
  isStopping = false;
}
