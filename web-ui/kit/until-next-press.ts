/**
 * Returns a function that checks whether the user is still waiting for a late answer, which means that they have
 * pressed and typed nothing since. For an answer that would take them to another screen, if they asked for it in a
 * place that is always visible, such as the sidebar.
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
