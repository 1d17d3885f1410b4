import { type ChangeCounts, parseShortStat } from "../../../agents/git/git-log.js";
import { gitRead } from "../../../agents/git/run-git.js";
import { requireProject } from "../../../store/projects/require-project.js";
import type { ServerContext } from "../../context.js";
import { readGit } from "./or-nothing.js";

export interface WorkingChanges extends ChangeCounts {
  /** What is checked out; null where that is no branch, or can't be told. */
  branch: string | null;
}

const NO_CHANGES: WorkingChanges = { branch: null, changedFiles: 0, insertions: 0, deletions: 0 };

export async function workingChanges(
  ctx: Pick<ServerContext, "registry">,
  { slug }: { slug: string },
): Promise<WorkingChanges> {
  const { repoPath } = await requireProject(ctx, slug);
  return readGit(repoPath, NO_CHANGES, async () => {
    const status = ["status", "--porcelain=v1", "--branch", "--no-ahead-behind"];
    const diff = ["diff", "--shortstat", "--no-ext-diff", "--no-textconv"];
    const [{ stdout }, { stdout: figures }] = await Promise.all([
      gitRead(repoPath, status, { check: true }),
      gitRead(repoPath, diff, { check: true }),
    ]);
    const [head = "", ...files] = stdout.split("\n").filter(Boolean);
    // New files count too, which the figures leave out.
    return { ...parseShortStat(figures), branch: branchOf(head), changedFiles: files.length };
  });
}

/** Reads "## main...origin/main"; without a branch, or without a commit, a sentence stands there. */
function branchOf(head: string): string | null {
  return /^## (\S+?)(?:\.\.\.\S+(?: \[.*\])?)?$/.exec(head)?.[1] ?? null;
}
