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

/**
 * How many times to push again if a colleague was faster. Two machines that publish a lot may overtake each other
 * several times in a row.
 */
const MORE_PUSHES = 10;
/**
 * Matches git's message if the remote has checked the commits and refuses them, for example because a file is too
 * large.
 */
const DECLINED = /\bdeclined\b/i;
/** Matches git's message if a colleague has pushed first. */
const OVERTAKEN = /\[(?:remote )?rejected\]/i;

/**
 * A commit of the current operation. Its id is empty until `nameOwn` looks it up, and null if the commit was dropped,
 * for example because it conflicts with a colleague's.
 */
export interface OwnCommit {
  id: string | null;
}

const UNNAMED = "";

/** The shared clone during one operation. The caller must hold its lock. */
export class DesignClone {
  private readonly own: OwnCommit[] = [];

  constructor(readonly dir: string) {}

  /** Commits these paths; null if they have no changes. Other uncommitted or staged changes stay as they are. */
  async commit(paths: readonly string[], message: string): Promise<OwnCommit | null> {
    return this.commitStaged(await this.stage(paths), message);
  }

  /** Commits paths that `stage` has returned. Null if there is nothing to commit. */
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

  /**
   * Stages the paths, even if the user's settings ignore them, and returns them. Leaves out paths that neither exist
   * nor are known to git, because git refuses them.
   */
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

  /** Looks up the ids of the new commits, all at once. Call this before a replay changes them. */
  private async nameOwn(): Promise<void> {
    const unnamed = this.own.filter(({ id }) => id === UNNAMED);
    if (unnamed.length === 0) return;
    const args = ["rev-list", "--first-parent", `--max-count=${unnamed.length}`, "HEAD"];
    const names = (await cloneGitLine(this.dir, args)).split("\n").reverse();
    for (const [index, commit] of unnamed.entries()) commit.id = names[index] ?? null;
  }

  /** Fetches what colleagues have pushed, and puts unpushed commits on top of it. */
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

  /**
   * If the clone has no commits and the remote doesn't have its branch, switches to a branch that the remote has. This
   * happens if the repository was empty when it was cloned, and a colleague has then created another branch.
   */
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
    // Keep the commits that were left out, so that users can find missing edits in them.
    for (const commit of leftOut)
      await cloneGit(this.dir, ["update-ref", `refs/plenara-left-out/${commit}`, commit]);
    return tip;
  }

  /** Pushes everything that the remote lacks, including what earlier operations could not push. */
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

  /**
   * Drops unpushed commits, for example because the remote refuses them and each later push would fail too. The files
   * stay as they are.
   */
  private async takeBack(branch: string | null, target: string | undefined): Promise<void> {
    for (const commit of this.own) commit.id = null;
    if (target) await cloneGit(this.dir, ["reset", "-q", target]);
    else {
      await cloneGit(this.dir, ["update-ref", "-d", `refs/heads/${branch}`]);
      await cloneGit(this.dir, ["read-tree", "--empty"]);
    }
  }

  /** Undoes the unpushed commits of this operation, and resets a path to the last commit that is left. */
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

/** Returns what the remote itself said, without git's own lines. */
function remoteWords(text: string): string {
  const lines = text.split("\n").flatMap((line) => /^remote:\s?(.*\S)\s*$/.exec(line)?.[1] ?? []);
  return lines.join("\n") || text;
}

/**
 * Turns errors of git into a `DnaGitError`. Returns all others as they are, for example if the user has to allow the
 * folder first.
 */
export function asDnaGitError(error: unknown): unknown {
  if (!(error instanceof GitCommandError)) return error;
  return new DnaGitError("git-failed", `Commit/push failed: ${errorMessage(error)}`);
}
