import { isFresh } from "../../lib/fresh.js";
import { GitCommandError, gitRead } from "./run-git.js";
import { isVersionTag } from "./version-tags.js";

const KEPT_MS = 30 * 60_000;
const GIT_MS = 10_000;
const ORIGIN = "refs/remotes/origin/";

interface Lookup {
  startedAt: number;
  tag: Promise<string | null>;
}

const lookups = new Map<string, Lookup>();

/**
 * The newest release on a repository's default branch. Null if there is none. Successful results are cached for a
 * while, and callers share a lookup that is still running. Failures aren't cached: the user may allow the folder a
 * moment later.
 */
export function latestReleaseTag(repo: string, now = Date.now()): Promise<string | null> {
  const known = lookups.get(repo);
  if (known && isFresh(known.startedAt, KEPT_MS, now)) return known.tag;
  const lookup: Lookup = { startedAt: now, tag: findReleaseTag(repo) };
  lookups.set(repo, lookup);
  lookup.tag.catch(() => {
    if (lookups.get(repo) === lookup) lookups.delete(repo);
  });
  return lookup.tag;
}

async function findReleaseTag(repo: string): Promise<string | null> {
  const branch = await findDefaultBranch(repo);
  if (!branch) return null;
  const match = "v[0-9]*.[0-9]*.[0-9]*";
  const { code, stdout } = await read(repo, ["describe", "--tags", "--abbrev=0", "--match", match, branch]);
  const tag = stdout.trim();
  return code === 0 && isVersionTag(tag) ? tag : null;
}

/** The full name of the branch that releases are made from, preferably a local one. Null if there is none. */
export async function findDefaultBranch(repo: string): Promise<string | null> {
  const head = await read(repo, ["symbolic-ref", "-q", `${ORIGIN}HEAD`]);
  const target = head.stdout.trim();
  const remote = head.code === 0 && target.startsWith(ORIGIN) ? [target] : [];
  const candidates = [
    ...remote.map((ref) => `refs/heads/${ref.slice(ORIGIN.length)}`),
    "refs/heads/main",
    "refs/heads/master",
    ...remote,
  ];
  const { code, stdout } = await read(repo, ["for-each-ref", "--format=%(refname)", ...candidates]);
  if (code !== 0) return null;
  const refs = stdout.split("\n");
  return candidates.find((ref) => refs.includes(ref)) ?? null;
}

/** Returns git's result whatever its exit code, but throws if git didn't start or didn't finish. */
async function read(repo: string, args: string[]) {
  const result = await gitRead(repo, args, { timeoutMs: GIT_MS });
  if (result.code === -1) throw new GitCommandError(args, result);
  return result;
}
