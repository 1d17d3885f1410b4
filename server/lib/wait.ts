/** Resolves after the given time. With `unref`, the timer doesn't keep the process alive. */
export function wait(ms: number, options: { unref?: boolean } = {}): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms);
    if (options.unref) timer.unref();
  });
}
