interface Work {
  stop: AbortController;
  ended: Promise<void>;
}

/** The deploy runs that have a step running in this server, at most one each. */
const working = new Map<string, Work>();

export function isWorkingHere(runId: string): boolean {
  return working.has(runId);
}

/**
 * Runs a task for a deploy run. Returns null if that run already has a task in progress. Nothing may be awaited between
 * `has` and `set`, otherwise two tasks could start.
 */
export async function workHere<T>(
  runId: string,
  task: (signal: AbortSignal) => Promise<T>,
): Promise<{ value: T } | null> {
  if (working.has(runId)) return null;
  const stop = new AbortController();
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  working.set(runId, { stop, ended });
  try {
    return { value: await task(stop.signal) };
  } finally {
    working.delete(runId);
    end();
  }
}

export class RunEndedError extends Error {
  override name = "RunEndedError";

  constructor() {
    super("The run has ended.");
  }
}

/** Stops the run's step on this machine, if there is one, and waits until it no longer uses its files. */
export async function endWorkHere(runId: string): Promise<void> {
  const work = working.get(runId);
  work?.stop.abort(new RunEndedError());
  await work?.ended;
}
