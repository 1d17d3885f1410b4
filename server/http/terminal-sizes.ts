import type { TerminalManager } from "../agents/terminal/terminal-manager.js";

interface Size {
  cols: number;
  rows: number;
  /** The connection that chose this size. */
  by: object;
}

/** The latest size of each terminal. A terminal has only one size, but several windows may show it. */
const sizes = new WeakMap<TerminalManager, Map<string, Size>>();

/**
 * Stores the size that a connection asks for. Returns whether this replaces a size that another connection chose. The
 * window must then read the terminal's output again, because it shows output for the other width.
 */
export function takeSize(manager: TerminalManager, taskId: string, wanted: Size): boolean {
  const known = sizes.get(manager) ?? new Map<string, Size>();
  sizes.set(manager, known);
  const current = known.get(taskId);
  if (current?.cols === wanted.cols && current.rows === wanted.rows) return false;
  known.set(taskId, wanted);
  return current !== undefined && current.by !== wanted.by;
}
