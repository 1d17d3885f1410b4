import { GitCommandError } from "../../agents/git/run-git.js";
import { errorMessage } from "../../lib/log.js";
import { cloneGit, cloneGitLine, networkFailure, remoteGit } from "./clone-git.js";
import { beginMove, type CloneState, emptyTreeOf, readCloneState } from "./clone-state.js";
import { DnaGitError } from "./dna-git-error.js";
import { forgetGitHubSignIn } from "./github.js";
import { finishMove } from "./repair-clone.js";
import { replayCommits } from "./replay-commits.js";

export const BEHIND =
  "someone else changed this design since you opened it; your edit is kept in this section's History, so reload the design and keep it again";

/** After the first one. Two machines that publish a lot overtake each other several times in a row. */
const MORE_PUSHES = 10;
/** The remote looked at what it got, and doesn't want it: a file that is too large, a rule of the repository. */
const DECLINED = /\bdeclined\b/i;
/** Somebody else was faster. */
const OVERTAKEN = /\[(?:remote )?rejected\]/i;

/** A commit of this operation. Its name is null once it had to be left out. */
export interface OwnCommit {
  id: string | null;
}

const UNNAMED = "";

/** The shared clone during one operation, which has the lock. */
export class DesignClone {
  private readonly own: OwnCommit[] = [];

  constructor(readonly dir: string) {}

  /** Null when these paths hold no change. What else lies open, or was staged, stays as it is. */
  async commit(paths: readonly string[], message: string): Promise<OwnCommit | null> {
    return this.commitStaged(await this.stage(paths), message);
  }

  /** For paths that `stage` has given. */
  async commitStaged(paths: readonly string[], message: string): Promise<OwnCommit | null> {
    if (paths.length === 0) return null;
    const args = ["commit", "--quiet", "--no-status", "-m", message, "--", ...paths];
    const { code, stdout, stderr } = await cloneGit(this.dir, args, { check: false });
    if (code === 0) {
      const commit = { id: UNNAMED };
      this.own.push(commit);
      return commit;
    }
    if (code === 1 && !stderr.trim()) return null;
    throw new DnaGitError("git-failed", `Commit/push failed: ${stderr.trim() || stdout.trim()}`);
  }

  /** Also what the user's own settings ignore. Gives the paths that are there, or were. */
  async stage(paths: readonly string[]): Promise<string[]> {
    let known = [...paths];
    while (known.length > 0) {
      const { code, stderr } = await cloneGit(this.dir, ["add", "-f", "-A", "--", ...known], {
        check: false,
      });
      if (code === 0) break;
      const missing = /pathspec '([\s\S]*)' did not match any files/.exec(stderr)?.[1];
      if (missing === undefined || !known.includes(missing))
        throw new DnaGitError("git-failed", `Commit/push failed: ${stderr.trim()}`);
      known = known.filter((path) => path !== missing);
    }
    return known;
  }

  /** Git is asked for the names of the last commits at once, before one of them can change. */
  private async nameOwn(): Promise<void> {
    const unnamed = this.own.filter(({ id }) => id === UNNAMED);
    if (unnamed.length === 0) return;
    const args = ["rev-list", "--first-parent", `--max-count=${unnamed.length}`, "HEAD"];
    const names = (await cloneGitLine(this.dir, args)).split("\n").reverse();
    for (const [index, commit] of unnamed.entries()) commit.id = names[index] ?? null;
  }

  /** Brings in what colleagues have pushed. */
  async update(): Promise<void> {
    const fetched = await remoteGit(this.dir, ["fetch", "--quiet", "--no-tags", "--prune", "origin"]);
    if (!fetched.ok) {
      forgetGitHubSignIn();
      throw new DnaGitError("git-failed", `Pull failed: ${networkFailure(fetched)}`);
    }
    await this.integrate();
  }

  private async integrate(): Promise<void> {
    const state = await this.onBranchOfRemote();
    const upstream = state.remote.get(state.branch);
    if (!upstream || upstream === state.head) return;
    const emptyTree = await emptyTreeOf(this.dir);
    let target = upstream;
    if (state.head) {
      const range = ["rev-list", "--left-right", "--count", `${upstream}...${state.head}`];
      const [behind, ahead] = (await cloneGitLine(this.dir, range)).split("\t").map(Number);
      if (behind === 0) return;
      if (ahead) target = await this.replayOnto(upstream, state.head);
    }
    await beginMove(this.dir, state.head ?? emptyTree, target);
    await finishMove(this.dir);
  }

  /** A clone of an empty repository may stand on another branch than the one that a colleague has begun. */
  private async onBranchOfRemote(): Promise<CloneState & { branch: string }> {
    const state = await readCloneState(this.dir);
    const { branch, head, remote } = state;
    if (branch === null) throw new DnaGitError("git-failed", "Pull failed: the clone is on no branch");
    const [first] = remote.keys();
    if (head || first === undefined || remote.has(branch)) return { ...state, branch };
    const other = ["main", "master"].find((name) => remote.has(name)) ?? first;
    await cloneGit(this.dir, ["symbolic-ref", "HEAD", `refs/heads/${other}`]);
    return { ...state, branch: other };
  }

  private async replayOnto(upstream: string, head: string): Promise<string> {
    await this.nameOwn();
    const { tip, became, leftOut } = await replayCommits(this.dir, upstream, head);
    for (const commit of this.own) commit.id = (commit.id && became.get(commit.id)) ?? null;
    // Nobody builds on them any more, but whoever misses something finds it here.
    for (const commit of leftOut)
      await cloneGit(this.dir, ["update-ref", `refs/plenara-left-out/${commit}`, commit]);
    return tip;
  }

  /** Sends everything that the remote lacks, also what earlier operations could not send. */
  async push(): Promise<void> {
    for (let left = MORE_PUSHES; ; left -= 1) {
      const { branch, head, remote } = await readCloneState(this.dir);
      const upstream = branch === null ? undefined : remote.get(branch);
      if (!head || head === upstream) return;
      const pushed = await remoteGit(this.dir, ["push", "--quiet", "origin", `HEAD:refs/heads/${branch}`]);
      if (pushed.ok) return;
      const words = networkFailure(pushed);
      if (DECLINED.test(words)) {
        await this.takeBack(branch, upstream);
        throw new DnaGitError("git-failed", `Commit/push failed: ${remoteWords(words)}`);
      }
      if (!OVERTAKEN.test(words) || left === 0) {
        forgetGitHubSignIn();
        throw new DnaGitError("git-failed", `Commit/push failed: ${words}`);
      }
      await this.update();
    }
  }

  /** Drops commits that the remote won't have, or each later push would fail of them. Their files stay. */
  private async takeBack(branch: string | null, target: string | undefined): Promise<void> {
    for (const commit of this.own) commit.id = null;
    if (target) await cloneGit(this.dir, ["reset", "-q", target]);
    else {
      await cloneGit(this.dir, ["update-ref", "-d", `refs/heads/${branch}`]);
      await cloneGit(this.dir, ["read-tree", "--empty"]);
    }
  }

  /** Takes back what this operation has committed and could not send, and makes a path what is left says. */
  async withdraw(path: string): Promise<void> {
    await this.nameOwn();
    const first = this.own.find(({ id }) => id !== null)?.id;
    const { branch, head, remote } = await readCloneState(this.dir);
    if (first && head && branch !== null && remote.get(branch) !== head) {
      const before = await cloneGitLine(this.dir, ["rev-parse", "-q", "--verify", `${first}^`], {
        check: false,
      });
      await this.takeBack(branch, before || undefined);
    }
    const inHead = await cloneGit(this.dir, ["cat-file", "-e", `HEAD:${path}`], { check: false });
    if (inHead.code === 0) await cloneGit(this.dir, ["checkout", "-q", "-f", "HEAD", "--", path]);
    await cloneGit(this.dir, ["reset", "-q", "--", path], { check: false });
    await cloneGit(this.dir, ["clean", "-q", "-ffdx", "--", path]);
  }
}

/** What the remote itself said, without git's frame around it. */
function remoteWords(text: string): string {
  const lines = text.split("\n").flatMap((line) => /^remote:\s?(.*\S)\s*$/.exec(line)?.[1] ?? []);
  return lines.join("\n") || text;
}

/** Refusals of folder trust and our own errors are told as they are. */
export function asDnaGitError(error: unknown): unknown {
  if (!(error instanceof GitCommandError)) return error;
  return new DnaGitError("git-failed", `Commit/push failed: ${errorMessage(error)}`);
}
