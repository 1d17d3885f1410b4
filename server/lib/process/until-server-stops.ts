const running = new Set<AbortController>();

/**
 * Runs work whose result is useless once the server stops. The signal that `run` gets is aborted at that moment, or
 * together with `signal`.
 */
export async function untilServerStops<T>(
  signal: AbortSignal | undefined,
  run: (stop: AbortSignal) => Promise<T>,
): Promise<T> {
  const shutdown = new AbortController();
  running.add(shutdown);
  try {
    return await run(signal ? AbortSignal.any([signal, shutdown.signal]) : shutdown.signal);
  } finally {
    running.delete(shutdown);
  }
}

const pendingWork = new Set<Promise<unknown>>();

/**
 * Registers work that continues after a response and has something to clean up or to report. A server that stops waits
 * a moment for it.
 */
export function beforeServerStops<T>(work: Promise<T>): Promise<T> {
  pendingWork.add(work);
  const forget = () => pendingWork.delete(work);
  work.then(forget, forget);
  return work;
}

export async function finishPendingWork(): Promise<void> {
  await Promise.allSettled(pendingWork);
}

export function stopBoundRuns(): void {
  for (const run of running) run.abort();
}
