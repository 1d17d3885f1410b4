/** Resolves after the time; the timer never keeps a process alive when `unref` is set. */
export function wait(ms: number, options: { unref?: boolean } = {}): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms);
    if (options.unref) timer.unref();
  });
}
