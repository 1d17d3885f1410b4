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

export function stopBoundRuns(): void {
  for (const run of running) run.abort();
}
