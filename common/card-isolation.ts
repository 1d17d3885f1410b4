/*
 * Settles a card's base branch and working place from the project's settings, then the global
 * ones, then fixed values.
 */
import type { Isolation } from "./records/board.js";
import type { CardDefaults } from "./records/project.js";

/** Where a card works that nobody chose a place for. */
export function resolveCardIsolation(
  project: Pick<CardDefaults, "baseRef" | "isolation"> | null | undefined,
  global: Pick<CardDefaults, "baseRef" | "isolation"> | null | undefined,
  fallbackBase?: string | null,
): { baseRef: string; isolation: Isolation } {
  // `||` also skips empty strings: a project's "" with a global "develop" gives "develop". Any
  // isolation other than "direct", even an unknown one, ends as "worktree".
  return {
    baseRef: project?.baseRef || global?.baseRef || fallbackBase || "main",
    isolation: (project?.isolation || global?.isolation) === "direct" ? "direct" : "worktree",
  };
}
