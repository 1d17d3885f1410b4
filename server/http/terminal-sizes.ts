import type { TerminalManager } from "../agents/terminal/terminal-manager.js";

interface Size {
  cols: number;
  rows: number;
  /** The connection that chose it. */
  by: object;
}

/** Who gave each terminal its size. A terminal has one, and several windows may show it. */
const sizes = new WeakMap<TerminalManager, Map<string, Size>>();

/**
 * Notes the size that a connection asks for. True when it changes one that another connection chose: what this
 * window shows was drawn for the other's width.
 */
export function takeSize(manager: TerminalManager, taskId: string, wanted: Size): boolean {
  const known = sizes.get(manager) ?? new Map<string, Size>();
  sizes.set(manager, known);
  const current = known.get(taskId);
  if (current?.cols === wanted.cols && current.rows === wanted.rows) return false;
  known.set(taskId, wanted);
  return current !== undefined && current.by !== wanted.by;
}
