import { join } from "node:path";
import { type ChangeCounts, parseShortStat } from "../../../agents/git/git-log.js";
import { type RepoShape, repoShape } from "../../../agents/git/repo-shape.js";
import { gitRead } from "../../../agents/git/run-git.js";
import { requireProject } from "../../../store/projects/require-project.js";
import type { ServerContext } from "../../context.js";
import { readGit } from "./read-git.js";

export interface WorkingChanges extends ChangeCounts {
  /** "multi" means several repositories in one folder, whose changes are added up. Null without a folder. */
  shape: RepoShape["kind"] | null;
  /**
   * The checked-out branch, even before its first commit. Null if no branch is checked out, or if this isn't a single
   * repository.
   */
  branch: string | null;
  /** Whether the remote branch has all commits of this branch. Null if there is no remote branch. */
  isSentUp: boolean | null;
}

const NO_CHANGES = { branch: null, isSentUp: null, changedFiles: 0, insertions: 0, deletions: 0 };

export async function workingChanges(
  ctx: Pick<ServerContext, "registry">,
  { slug }: { slug: string },
): Promise<WorkingChanges> {
  const { repoPath } = await requireProject(ctx, slug);
  if (!repoPath) return { shape: null, ...NO_CHANGES };
  const changes = await changesIn(repoPath);
  if (changes) return { shape: "single", ...changes };
  const shape = await repoShape(repoPath);
  const sum = { ...NO_CHANGES };
  if (shape.kind !== "multi") return { shape: "none", ...sum };
  for (const each of await Promise.all(shape.repos.map((repo) => changesIn(join(repoPath, repo))))) {
    sum.changedFiles += each?.changedFiles ?? 0;
    sum.insertions += each?.insertions ?? 0;
    sum.deletions += each?.deletions ?? 0;
  }
  return { shape: "multi", ...sum };
}

/** Null if no repository contains the folder. */
function changesIn(folder: string): Promise<Omit<WorkingChanges, "shape"> | null> {
  return readGit(folder, null, async () => {
    const status = ["status", "--porcelain=v1", "--branch", "--ahead-behind"];
    const diff = ["diff", "--shortstat", "--no-ext-diff", "--no-textconv"];
    const [{ stdout }, { stdout: figures }] = await Promise.all([
      gitRead(folder, status, { check: true }),
      gitRead(folder, diff, { check: true }),
    ]);
    const [head = "", ...files] = stdout.split("\n").filter(Boolean);
    // `files` is also used for the number of changed files, because `git diff` leaves out new ones.
    const branch = branchOf(head);
    // `head` is, for example, "## main...origin/main [ahead 1, behind 2]".
    const [, upstream = "[gone]"] = head.split("...");
    const isSentUp = branch === null || upstream.endsWith("[gone]") ? null : !upstream.includes(" [ahead ");
    return { ...parseShortStat(figures), branch, isSentUp, changedFiles: files.length };
  });
}

/** Reads the branch from "## main...origin/main" or "## No commits yet on main". Null if no branch is checked out. */
function branchOf(head: string): string | null {
  return /^## (?:No commits yet on )?(\S+?)(?:\.\.\.\S+(?: \[.*\])?)?$/.exec(head)?.[1] ?? null;
}
