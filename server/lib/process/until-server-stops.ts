const running = new Set<AbortController>();

/** Runs work whose result reaches nobody once the server has stopped; then its signal aborts. */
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

const loose = new Set<Promise<unknown>>();

/** For work behind an answer that has something to tidy or to tell: a server that stops waits a moment for it. */
export function beforeServerStops<T>(work: Promise<T>): Promise<T> {
  loose.add(work);
  const forget = () => loose.delete(work);
  work.then(forget, forget);
  return work;
}

export async function looseEnds(): Promise<void> {
  await Promise.allSettled(loose);
}

export function stopBoundRuns(): void {
  for (const run of running) run.abort();
}
