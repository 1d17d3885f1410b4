import type { UploadTarget } from "../uploads.js";

/** The ids of terminals that belong to no card start with these. */
const PROJECT_SHELL = "__shell__";
const FOCUS_SHELL = "__focus_shell__";
const FOCUS_AGENT = "__focus__";

export const SETUP_TERMINAL_ID = "__claude_setup__";

export function projectShellId(slug: string): string {
  return PROJECT_SHELL + slug;
}

export function isShellId(terminalId: string): boolean {
  return terminalId.startsWith(PROJECT_SHELL) || terminalId.startsWith(FOCUS_SHELL);
}

export function focusAgentId(sessionId: string): string {
  return FOCUS_AGENT + sessionId;
}

/** Returns the id of a Focus session's nth shell. The id of the first shell contains no number. */
export function focusShellId(sessionId: string, n: number): string {
  return `${FOCUS_SHELL}${sessionId}${n === 1 ? "" : `__${n}`}`;
}

/**
 * Whether the id belongs to an agent's terminal, and not to a shell or to the setup of Claude Code. The terminal of a
 * card's agent has the card's id.
 */
export function isAgentTerminalId(terminalId: string): boolean {
  return !isShellId(terminalId) && terminalId !== SETUP_TERMINAL_ID;
}

/**
 * Returns where to store a file that is dropped on a terminal, so that its program can read it. Null if the terminal
 * accepts no files.
 */
export function uploadTargetOf(terminalId: string): UploadTarget | null {
  if (terminalId === SETUP_TERMINAL_ID) return null;
  if (terminalId.startsWith(PROJECT_SHELL)) {
    return { type: "project", slug: terminalId.slice(PROJECT_SHELL.length) };
  }
  // Ignore a number at the end, because a session may have several shells, which are numbered.
  const session = /^__focus(?:_shell)?__(.*?)(?:__\d+)?$/.exec(terminalId)?.[1];
  return session ? { type: "focus", sessionId: session } : { type: "task", taskId: terminalId };
}
