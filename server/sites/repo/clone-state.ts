import { cloneGit, cloneGitLine } from "./clone-git.js";

/** Where the clone stands, read anew at each step: a person may work in it as well. */
export interface CloneState {
  /** Null while HEAD is on no branch. */
  branch: string | null;
  /** Null in a clone without any commit. */
  head: string | null;
  /** The branches of the remote, as last heard of. */
  remote: Map<string, string>;
  local: Map<string, string>;
  /** A move of the files that has begun and not ended. */
  move: { from: string; to: string } | null;
}

const FROM = "refs/plenara/from";
const TO = "refs/plenara/to";
/** Holds on to commits that were put on others, until a branch has them. */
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

/** From now on the files are on their way, and whoever comes next finishes it. */
export async function beginMove(dir: string, from: string, to: string): Promise<void> {
  await cloneGit(dir, ["update-ref", "--stdin"], { input: `update ${FROM} ${from}\nupdate ${TO} ${to}\n` });
}

export async function endMove(dir: string): Promise<void> {
  const refs = [FROM, TO, REPLAY_REF].map((ref) => `delete ${ref}\n`);
  await cloneGit(dir, ["update-ref", "--stdin"], { input: refs.join("") });
}

/** What a commit without a parent, or a clone without a commit, is compared with. */
export function emptyTreeOf(dir: string): Promise<string> {
  return cloneGitLine(dir, ["hash-object", "-w", "-t", "tree", "--stdin"], { input: "" });
}
