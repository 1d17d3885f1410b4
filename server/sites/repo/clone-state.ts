import { cloneGit, cloneGitLine } from "./clone-git.js";

/** The state of the clone. Read it again at each step, because the user may work in the clone as well. */
export interface CloneState {
  /** Null if HEAD is detached. */
  branch: string | null;
  /** Null if the clone has no commits. */
  head: string | null;
  /** The remote's branches and their commits, as of the last fetch. */
  remote: Map<string, string>;
  local: Map<string, string>;
  /** An unfinished update of the files from one commit to another. Null if there is none. */
  move: { from: string; to: string } | null;
}

const FROM = "refs/plenara/from";
const TO = "refs/plenara/to";
/** Keeps git from deleting replayed commits before a branch contains them. */
export const REPLAY_REF = "refs/plenara/replay";
const REMOTE = "refs/remotes/origin/";
const LOCAL = "refs/heads/";

export async function readCloneState(dir: string): Promise<CloneState> {
  const format = "--format=%(refname) %(objectname)";
  const [name, refs] = await Promise.all([
    cloneGitLine(dir, ["symbolic-ref", "-q", "HEAD"], { check: false }),
    cloneGitLine(dir, ["for-each-ref", format, LOCAL, REMOTE, "refs/plenara/"]),
  ]);
  const commits = new Map(refs.split("\n").map((line): [string, string] => pairOf(line)));
  const below = (prefix: string) =>
    new Map(
      [...commits]
        .filter(([ref]) => ref.startsWith(prefix) && ref !== `${REMOTE}HEAD`)
        .map(([ref, commit]): [string, string] => [ref.slice(prefix.length), commit]),
    );
  const branch = name.startsWith(LOCAL) ? name.slice(LOCAL.length) : null;
  const [from, to] = [commits.get(FROM), commits.get(TO)];
  return {
    branch,
    head: branch === null ? await detachedHead(dir) : (commits.get(name) ?? null),
    remote: below(REMOTE),
    local: below(LOCAL),
    move: from && to ? { from, to } : null,
  };
}

function pairOf(line: string): [string, string] {
  const at = line.lastIndexOf(" ");
  return [line.slice(0, at), line.slice(at + 1)];
}

async function detachedHead(dir: string): Promise<string | null> {
  return (await cloneGitLine(dir, ["rev-parse", "-q", "--verify", "HEAD"], { check: false })) || null;
}

/** Records that the files are being updated. If the update is interrupted, the next operation finishes it. */
export async function beginMove(dir: string, from: string, to: string): Promise<void> {
  await cloneGit(dir, ["update-ref", "--stdin"], { input: `update ${FROM} ${from}\nupdate ${TO} ${to}\n` });
}

export async function endMove(dir: string): Promise<void> {
  const refs = [FROM, TO, REPLAY_REF].map((ref) => `delete ${ref}\n`);
  await cloneGit(dir, ["update-ref", "--stdin"], { input: refs.join("") });
}

/** Returns git's empty tree. Commits without a parent, and clones without a commit, are compared with that. */
export function emptyTreeOf(dir: string): Promise<string> {
  return cloneGitLine(dir, ["hash-object", "-w", "-t", "tree", "--stdin"], { input: "" });
}
