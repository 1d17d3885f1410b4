import { join } from "node:path";
import { isLeftOutOfRepo } from "../../../common/designs/file-rules.js";
import { MERGE_UNFINISHED } from "../../agents/designs/design-gate.js";
import { DESIGN_BASE_BRANCH } from "../../agents/git/refs.js";
import { gitRunPastLock } from "../../agents/git/run-past-lock.js";
import { unfinishedIn } from "../../agents/git/unfinished.js";
import { tryMerge } from "../../agents/merging/try-merge.js";
import { targetExists } from "../../lib/file-there.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import { listDesignRepoFiles } from "../publish/design-files.js";
import { cloneGit, cloneGitLine, IDENTITY, WITHOUT_USERS_RULES } from "../repo/clone-git.js";
import { changesBetween } from "../repo/tree-changes.js";
import { NeedsAgent } from "./needs-agent.js";
import { commitAt, commitSite, keepBytes, LINK } from "./site-commits.js";

/** Where a card has its pages: a checkout, and the folder in it. */
export interface CardPages {
  checkout: string;
  folder: string;
}

const SHOWN_FILES = 10;
const environment = () => ({ ...process.env, ...IDENTITY });

/** The current state of a folder in the shared repository. */
export interface PublishedFolder {
  tree: string;
  /** The refs that record which state of the folder the card has merged. Only the first one is read. */
  notes: readonly [string, ...string[]];
}

/** Commits a card's pages before they are published, and returns the commit. */
export async function commitCardPages(pages: CardPages): Promise<string> {
  const { checkout } = pages;
  await assertFolderTrusted(checkout, "git");
  await keepBytes(checkout);
  await refuseUnfinished(checkout);
  await commitPages(pages);
  return cloneGitLine(checkout, ["rev-parse", "HEAD"]);
}

/**
 * Commits the pages of a card that is completed without publishing them. Does nothing during an unfinished merge,
 * because the completion reports that.
 */
export async function saveCardPages(pages: CardPages): Promise<void> {
  const { checkout } = pages;
  if (await unfinishedIn(checkout)) return;
  await assertFolderTrusted(checkout, "git");
  await keepBytes(checkout);
  await commitPages(pages, "Pages as they are finished");
}

/**
 * Merges what others have published in a folder into a card's branch. If both have changed the same part, throws
 * `NeedsAgent`: the card's agent must merge the named commit before anything is published.
 */
export async function mergePublished(pages: CardPages, { tree, notes }: PublishedFolder): Promise<void> {
  const { checkout, folder } = pages;
  const noted = await commitAt(checkout, notes[0]);
  // Without a recorded state, use the base branch. The agent then has to resolve all differences.
  const known = noted ?? (await commitAt(checkout, `refs/heads/${DESIGN_BASE_BRANCH}`));
  if (!known) return;
  const since = await commitSite(checkout, known, folder, tree, "What was published for this site since");
  const now = since === known ? known : ((await ownCommitOf(pages, known, tree)) ?? since);
  for (const note of notes) await cloneGit(checkout, ["update-ref", note, now]);
  const failed = await tryMerge(checkout, now, [], environment());
  if (!failed) return;
  const files = await unmergedFiles(checkout);
  await failed.abort();
  const what = files || failed.output;
  throw new NeedsAgent("Somebody else has changed the same part of this site.", {
    request: "merge both versions",
    text: `Somebody else has published a change to this site where you have changed it as well (${what}). Run \`git merge ${now}\`, keep what each of you has changed, and commit. The user publishes it then.`,
  });
}

/**
 * Returns the card's own commit with exactly these pages; null if others have changed them. Needed if a server was
 * killed right after a push and couldn't record it, because the card would then conflict with its own work.
 */
async function ownCommitOf(
  { checkout, folder }: CardPages,
  since: string,
  tree: string,
): Promise<string | null> {
  const log = ["log", "--format=%H", `${since}..HEAD`, "--", folder];
  const commits = (await cloneGitLine(checkout, log)).split("\n").filter(Boolean);
  const names = commits.map((commit) => `${commit}:${folder}\n`).join("");
  const { stdout } = await cloneGit(checkout, ["cat-file", "--batch-check=%(objectname)"], { input: names });
  const trees = stdout.split("\n").map((line) => (/^\w+$/.test(line) ? line : null));
  for (const [index, commit] of commits.entries()) {
    const own = trees[index];
    if (own === tree || (own && (await differsInLeftOutOnly(checkout, own, tree)))) return commit;
  }
  return null;
}

/** Whether two states differ only in files that publishing leaves out. */
async function differsInLeftOutOnly(checkout: string, own: string, published: string): Promise<boolean> {
  const changes = await changesBetween(checkout, own, published);
  return changes.every(({ path, old, next }) => !next && (old?.mode === LINK || isLeftOutOfRepo(path)));
}

async function refuseUnfinished(checkout: string): Promise<void> {
  const command = await unfinishedIn(checkout);
  if (!command) return;
  const commit = await commitAt(checkout, "MERGE_HEAD");
  const files = await unmergedFiles(checkout);
  const what = `${commit ? ` of ${commit}` : ""}${files ? ` (${files})` : ""}`;
  throw new NeedsAgent(MERGE_UNFINISHED, {
    request: "go on with it",
    text: `A git ${command}${what} is not finished in your worktree. Settle it so that nothing is lost of either version, and commit. The user publishes it then.`,
    isStarted: true,
  });
}

/** Returns the first files with conflicts as a text. Empty if there are none. */
export async function unmergedFiles(checkout: string): Promise<string> {
  const { stdout } = await cloneGit(checkout, ["diff", "--name-only", "--diff-filter=U", "-z"]);
  const files = stdout.split("\0").filter(Boolean);
  const more = files.length > SHOWN_FILES ? ` and ${files.length - SHOWN_FILES} more` : "";
  return files.slice(0, SHOWN_FILES).join(", ") + more;
}

/**
 * Commits the files that get published, and what the agent has staged. Dependencies and notes next to them stay
 * uncommitted.
 */
async function commitPages(pages: CardPages, message = "Pages as they are published"): Promise<void> {
  const { checkout, folder } = pages;
  const files = (await listDesignRepoFiles(join(checkout, folder))).map((path) => `${folder}/${path}`);
  const there = new Set(files);
  const gone: string[] = [];
  for (const path of await trackedPages(pages))
    if (!there.has(path) && !(await targetExists(join(checkout, path)))) gone.push(path);
  const paths = [...files, ...gone];
  const run = async (command: readonly string[], input?: string) => {
    const args = [...WITHOUT_USERS_RULES, "--literal-pathspecs", ...command];
    return gitRunPastLock(checkout, args, { input, env: environment() });
  };
  if (paths.length > 0) {
    const add = ["add", "-f", "-A", "--pathspec-from-file=-", "--pathspec-file-nul"];
    const added = await run(add, paths.join("\0"));
    if (added.code !== 0) throw new Error(`The pages could not be committed: ${added.stderr.trim()}`);
  }
  // Commit everything that is staged, because git refuses to merge into a branch with staged changes.
  const committed = await run(["commit", "--quiet", "-m", message]);
  // Ignore a failure without an error message, because it means that nothing has changed.
  if (committed.code !== 0 && committed.stderr.trim())
    throw new Error(`The pages could not be committed: ${committed.stderr.trim()}`);
}

/**
 * Returns the pages that git tracks. Throws if a file name isn't in UTF-8, as in some old archives, because that file
 * would be missing on the site.
 */
export async function trackedPages({ checkout, folder }: CardPages): Promise<Set<string>> {
  const { stdout } = await cloneGit(checkout, ["ls-files", "-z", "--", folder]);
  const paths = stdout.split("\0").filter(Boolean);
  const unreadable = paths.find((path) => path.includes("\uFFFD"));
  if (unreadable === undefined) return new Set(paths);
  throw new NeedsAgent(`The name of the file ${unreadable} can't be part of an address.`, {
    request: "rename it",
    text: `The file name ${unreadable} is not in UTF-8. Rename the file with \`git mv\`, and the links to it. The user publishes it then.`,
  });
}

/**
 * Records which version of the card's pages the shared repository has, so that the next merge starts from there. If the
 * agent has continued since, its newer work stays.
 */
export async function rememberPublished(pages: CardPages, note: string, published: string): Promise<string> {
  const { checkout, folder } = pages;
  await assertFolderTrusted(checkout, "git");
  for (;;) {
    const head = await cloneGitLine(checkout, ["rev-parse", "HEAD"]);
    const commit = await commitSite(checkout, head, folder, published, "What this card has published");
    if (commit !== head) {
      const join = ["commit-tree", `${head}^{tree}`, "-p", head, "-p", commit, "-m", "Go on from there"];
      const joined = await cloneGitLine(checkout, join);
      const moved = await cloneGit(checkout, ["update-ref", "HEAD", joined, head], { check: false });
      // The agent has just committed something, so try again.
      if (moved.code !== 0) continue;
    }
    await cloneGit(checkout, ["update-ref", note, commit]);
    return commit;
  }
}
