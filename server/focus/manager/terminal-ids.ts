export function focusTerminalId(sessionId: string): string {
  return `__focus__${sessionId}`;
}

/** Returns the id of a shell's terminal. The shells of a session are numbered from 1. */
export function focusShellTerminalId(sessionId: string, n: number): string {
  return `__focus_shell__${sessionId}${n === 1 ? "" : `__${n}`}`;
}
