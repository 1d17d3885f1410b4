import type { LinkedTask } from "./records/board.js";

const PROVIDER_PREFIXES: Partial<Record<string, string>> = { github: "gh", gitlab: "gl", teamwork: "tw" };

/** Names a card's worktree folder, such as "gh-42-a1b2c", so that people recognise the linked task in a list. */
export function worktreeLabel(
  taskId: string,
  linkedTask?: Pick<LinkedTask, "provider" | "id"> | null,
): string {
  const prefix = linkedTask && PROVIDER_PREFIXES[linkedTask.provider];
  const outsideId = linkedTask?.id.replace(/[^A-Za-z0-9._-]/g, "").slice(0, 40);
  return prefix && outsideId ? `${prefix}-${outsideId}-${taskId}` : taskId;
}

/** The branch of a worktree, which is given by its label or its path. */
export function branchForWorktree(labelOrPath: string): string {
  return `plenara/${lastSegment(labelOrPath)}`;
}

export function taskIdFromLabel(labelOrPath: string): string {
  const label = lastSegment(labelOrPath);
  return label.slice(label.lastIndexOf("-") + 1) || label;
}

function lastSegment(path: string): string {
  return path.split(/[/\\]/).filter(Boolean).at(-1) ?? "";
}
