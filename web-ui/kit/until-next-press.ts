/**
 * Tells for an answer that comes late whether the user still waits for it: they have pressed and typed nothing since. For
 * what would take them elsewhere, and is begun in a place that is always there, such as the sidebar.
 */
export function untilNextPress(): () => boolean {
  const next = new AbortController();
  const end = () => next.abort();
  for (const type of ["pointerdown", "keydown"])
    document.addEventListener(type, end, { capture: true, signal: next.signal });
  return () => {
    const isWaiting = !next.signal.aborted;
    end();
    return isWaiting;
  };
}
