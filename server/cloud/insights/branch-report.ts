import { entryExists } from "../../lib/file-there.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { readGit } from "./read-git.js";

/** If the branch doesn't exist, all fields except `name` and `merged` are null. */
export interface BranchReport {
  name: string;
  lastCommit: string | null;
  lastSubject: string | null;
  author: string | null;
  ageDays: number | null;
  /** The number of commits that the base branch doesn't have. */
  ahead: number | null;
  merged: boolean;
}

const DAY_MS = 86_400_000;

export async function branchDetail({
  dir,
  names,
}: {
  dir: string;
  names: string[];
}): Promise<BranchReport[]> {
  if (!(await entryExists(dir))) return [];
  const base = await baseOf(dir);
  const merged = await readGit(dir, [
    "for-each-ref",
    "--format=%(refname:lstrip=2)",
    `--merged=${base}`,
    "refs/heads",
  ]);
  const mergedNames = new Set(merged.split("\n"));
  return mapInParallel(names, GIT_CALLS_AT_ONCE, async (name): Promise<BranchReport> => {
    const isMerged = mergedNames.has(name);
    const format = "--format=%h%x00%s%x00%an%x00%ct";
    const lastOf = (ref: string) => readGit(dir, ["log", "-1", format, "--end-of-options", ref, "--"]);
    const local = `refs/heads/${name}`;
    const ownLog = await lastOf(local);
    // If there is no local branch with this name, it may be a remote-tracking branch, such as "origin/old".
    const [ref, log] = ownLog ? [local, ownLog] : [name, await lastOf(name)];
    if (!log)
      return {
        name,
        lastCommit: null,
        lastSubject: null,
        author: null,
        ageDays: null,
        ahead: null,
        merged: isMerged,
      };
    const [lastCommit = null, lastSubject = null, author = null, time] = log.split("\0");
    const ahead = await readGit(dir, ["rev-list", "--count", "--end-of-options", `${base}..${ref}`, "--"]);
    const ageDays = Math.floor((Date.now() - Number(time) * 1000) / DAY_MS);
    return {
      name,
      lastCommit,
      lastSubject,
      author,
      ageDays,
      ahead: ahead ? Number(ahead) : null,
      merged: isMerged || ahead === "0",
    };
  });
}

async function baseOf(dir: string): Promise<string> {
  const current = await readGit(dir, ["symbolic-ref", "--quiet", "HEAD"]);
  if (current) return current;
  const main = "refs/heads/main";
  return (await readGit(dir, ["rev-parse", "--verify", "--quiet", main])) ? main : "refs/heads/master";
}
