/*
 * Lists the worktrees in the default folder and sorts each into unmerged, merged or undetermined
 * work. The git calls run in parallel and produce plain records; a separate function without any
 * I/O turns a record into its finding and lines. Printing and counting start when all records are
 * there, and nothing is deleted here.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { inspectWorktree, type WorktreeInspection } from "../../server/agents/git/inspect-worktree.js";
import { contentOf, openFilesOf } from "../../server/agents/worktrees/worktree-content.js";
import { worktreeExists } from "../../server/agents/worktrees/worktrees.js";
import { errorMessage } from "../../server/lib/log.js";
import { getDefaultWorktreeDir } from "../../server/store/paths.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../../server/store/trust/map-in-parallel.js";
import { oneLine, print } from "../output.js";

const COMMITS_SHOWN = 5;
/** Means no limit, because all commits are counted, although only some are shown. */
const ALL_COMMITS = -1;

export type Finding = "undetermined" | "merged" | "unmerged";

/**
 * The fields that the description needs. A non-null undetermined holds the reason why no judgement
 * is possible, and the other fields then may be mere placeholders.
 */
export interface InspectedWorktree
  extends Pick<
    WorktreeInspection,
    "branch" | "base" | "files" | "undetermined" | "origin" | "commits" | "lastCommitAt"
  > {
  name: string;
}

/** Prints what each worktree contains that its base doesn't, so that the user knows what is safe to delete. */
export async function inspectWorktrees(): Promise<void> {
  const root = getDefaultWorktreeDir();
  // A folder that is missing or unreadable counts as empty, so the command prints zeros instead of
  // failing.
  const names = (await readdir(root).catch(() => [])).sort();
  const inspected = await mapInParallel(names, GIT_CALLS_AT_ONCE, async (name) => {
    const path = join(root, name);
    // Entries that aren't worktrees become null. The loop below skips them, so they appear in
    // neither the lines nor the counts.
    return (await worktreeExists(path)) ? inspect(name, path) : null;
  });
  const counts: Record<Finding, number> = { unmerged: 0, merged: 0, undetermined: 0 };
  for (const worktree of inspected) {
    if (!worktree) continue;
    const { finding, lines } = describeWorktree(worktree);
    counts[finding] += 1;
    for (const line of lines) print(oneLine(line));
  }
  print("");
  const { unmerged, merged, undetermined } = counts;
  print(`${unmerged} carrying unmerged work, ${merged} already merged, ${undetermined} undetermined.`);
  print("Nothing was removed. Reclaim merged ones with: plenara worktrees --apply");
}

/**
 * Turns a failed inspection into an undetermined record instead of rejecting, so that one broken
 * worktree doesn't cost the user the report on the others.
 */
async function inspect(name: string, path: string): Promise<InspectedWorktree> {
  const unknown = { branch: null, base: null, files: [], commits: [], lastCommitAt: null };
  const origin = { forkedFrom: null, source: "none" as const, parentMerged: null };
  try {
    // The content has its own catch, because the inspection is still useful without it. A failed
    // inspection leads to the outer catch.
    const [inspection, content] = await Promise.all([
      inspectWorktree(path, { maxCommits: ALL_COMMITS }),
      contentOf(path).catch(() => null),
    ]);
    // Add files that were never committed, because they aren't in the base either.
    const open = content ? [...openFilesOf(content), ...content.ignored] : [];
    // A file can be both committed and changed since, but must count once: a.txt and b.txt
    // committed with b.txt and c.txt open make 3 files, not 4.
    const files = [...new Set([...inspection.files, ...open])];
    // Without this reason, a worktree with an unreadable status and no committed files would have
    // an empty list and be reported as merged, although it may hold open changes.
    const undetermined = inspection.undetermined ?? (content ? null : "could not read git status");
    // The spread comes first, so that the combined files and the reason replace those of the
    // inspection.
    return { ...inspection, name, files, undetermined };
  } catch (error) {
    return { ...unknown, origin, name, undetermined: errorMessage(error) };
  }
}

export function describeWorktree(worktree: InspectedWorktree): { finding: Finding; lines: string[] } {
  const { name, branch, base, files, undetermined, commits, lastCommitAt } = worktree;
  // Must come before the check for files, because the list is also empty when nothing could be
  // read.
  if (undetermined !== null) return { finding: "undetermined", lines: [`? ${name}  ${undetermined}`] };
  if (files.length === 0) {
    return { finding: "merged", lines: [`. ${name}  ${branch}  work is already in ${base}`] };
  }
  const count = `${files.length} file(s) not in ${base}`;
  const last = `last ${lastCommitAt?.slice(0, 10) ?? "?"}`;
  const shown = commits.slice(0, COMMITS_SHOWN).map(({ sha, subject }) => `      ${sha}  ${subject}`);
  // Counts what the cut left out: of 7 commits, 5 are shown and 2 remain. This is right only
  // because the inspection returns commits without a limit.
  const more = commits.length - shown.length;
  return {
    finding: "unmerged",
    lines: [
      `! ${name}  ${branch}  ${count}  ${describeOrigin(worktree.origin)}  ${last}`,
      ...shown,
      ...(more > 0 ? [`      ... ${more} more`] : []),
    ],
  };
}

function describeOrigin({ forkedFrom, parentMerged }: InspectedWorktree["origin"]): string {
  if (!forkedFrom) return "origin unknown";
  // Null means that it isn't known whether the parent was merged, so the line makes no claim about
  // it.
  if (parentMerged === null) return `from ${forkedFrom}`;
  const rest = parentMerged ? "(already merged)" : "(NOT merged, so some of the below is its parent's)";
  return `from ${forkedFrom} ${rest}`;
}
