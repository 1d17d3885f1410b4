/**
 * Returns a function that checks whether the user has pressed and typed nothing since this call. Use it before a late
 * answer opens another screen, because a user who has gone on to something else must not be interrupted. For requests
 * from a control that is always visible, such as the sidebar.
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
