interface Work {
  stop: AbortController;
  ended: Promise<void>;
}

/** The runs of which a step is at work in this server, one of each. */
const working = new Map<string, Work>();

export function isWorkingHere(runId: string): boolean {
  return working.has(runId);
}

/** Null when a step of the run is at work already: looked for and marked in one go, so that no second one begins. */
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

/** Ends the run's step on this machine, if there is one, and waits until it has let go of its files. */
export async function endWorkHere(runId: string): Promise<void> {
  const work = working.get(runId);
  work?.stop.abort(new RunEndedError());
  await work?.ended;
}
