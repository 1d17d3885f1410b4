import { type IssueRemote, parseRemoteUrl } from "../../../common/parse-remote-url.js";
import { type FoundBase, findBase } from "../git/find-base.js";
import { hasCommitOfItsOwn, holdsWorkOf, mergedTree } from "../git/landed-work.js";
import { DESIGN_BASE_BRANCH, gitRemotes, isAncestor, refExists } from "../git/refs.js";
import { gitFind, gitRead, runDetachedGit } from "../git/run-git.js";
import { fetchBranch } from "./fast-forward.js";
import { type MergeRequest, mergeRequestsOf, refOfRequest } from "./merge-requests.js";

/** Work that a card's agent has pushed, as far as this repository knows. */
export interface PushedWork {
  repo: string;
  /** The card's branch, and its newest commit. */
  branch: string;
  tip: string;
  base: FoundBase & { remote: string };
  /** The branch's names on the remotes, since agents also push under other names. */
  names: string[];
}

/** What happened to the pushed work on its remote. */
export interface PushedWorkStatus {
  /** Whether the base could be fetched from its remote. */
  isFetched: boolean;
  /**
   * The newest commit of the work, if the team's base contains the work. `request` is the URL of the pull request that
   * merged it; null if none is known.
   */
  landed?: { tip: string; request: string | null };
  /** The URL of a pull request that is still open. */
  openRequest?: string;
}

/**
 * How many of the branch's names we ask the host about. A commit can be on many branches, and each name costs a
 * request.
 */
const MAX_NAMES = 4;

/**
 * Finds a card's pushed work without using the network, so that cards whose work was never pushed don't have to wait
 * for it. Null if nothing was pushed.
 */
export async function findPushedWork(
  repo: string,
  branch: string,
  baseRef: string | null,
): Promise<PushedWork | null> {
  const base = baseRef === DESIGN_BASE_BRANCH ? null : await findBase(repo, baseRef);
  if (!base || base.remote === null || base.refs.length === 0) return null;
  const { remote, name } = base;
  const ref = `refs/heads/${branch}`;
  // Find a commit of the card's own. Without one, the card is at a commit of the base, which every colleague's branch
  // contains as well.
  const own = ["rev-list", "--no-merges", "--max-count=1", ref, "--not", ...base.refs];
  const commit = (await gitFind(repo, own))?.trim();
  if (!commit && !(await isMergedThere(repo, ref, base))) return null;
  const [state, isHeld] = await Promise.all([readBranch(repo, ref), isOnRemote(repo, commit || ref)]);
  if (!state || (commit && !isHeld && state.sentAs.length === 0)) return null;
  const copies = isHeld ? await remoteBranchesWith(repo, commit || ref) : [];
  const held = copies
    // If the work has been merged into the remote's base, every newer branch contains it too. So only count branches
    // that are at the same commit.
    .filter(({ at }) => commit || at === state.tip)
    .sort((a, b) => Number(b.name === branch) - Number(a.name === branch));
  const isBase = (branch: RemoteBranch) => branch.remote === remote && branch.name === name;
  const others = [...state.sentAs, ...held].filter((branch) => !isBase(branch) && branch.name !== "HEAD");
  const names = [...new Set(others.map((branch) => branch.name))];
  if (commit && names.length === 0) return null;
  const { tip } = state;
  return { repo, branch, tip, base: { ...base, remote }, names: names.slice(0, MAX_NAMES) };
}

interface RemoteBranch {
  remote: string;
  name: string;
}

/**
 * The newest commit of a branch, and the names under which it was pushed. Null if the branch doesn't exist. Agents
 * create extra branches for pull requests. Once the host has deleted such a branch, only the local branch's upstream
 * still has its name.
 */
async function readBranch(
  repo: string,
  ref: string,
): Promise<{ tip: string; sentAs: RemoteBranch[] } | null> {
  const format = ["%(refname)", "%(objectname)", "%(upstream:remotename)", "%(upstream:remoteref)"];
  const args = ["for-each-ref", `--points-at=${ref}`, `--format=${format.join("%00")}`, "refs/heads"];
  const { stdout } = await gitRead(repo, args, { check: true });
  const found = stdout.split("\n").map((line) => line.split("\0"));
  const [, tip] = found.find(([name]) => name === ref) ?? [];
  if (!tip) return null;
  // Skip ".", which git reports as the remote of a branch that tracks another local one.
  const sentAs = found.flatMap(([, , remote, sent]) =>
    remote && sent && remote !== "." ? { remote, name: sent.replace(/^refs\/heads\//, "") } : [],
  );
  return { tip, sentAs };
}

/**
 * Whether any remote has a commit. It may have been pushed to a fork, from which the pull request comes. Checks all
 * remote branches at once, because git takes seconds to check each of thousands.
 */
async function isOnRemote(repo: string, commit: string): Promise<boolean> {
  const args = ["rev-list", "--max-count=1", commit, "--not", "--remotes"];
  return (await gitRead(repo, args, { check: true })).stdout === "";
}

async function remoteBranchesWith(repo: string, commit: string): Promise<(RemoteBranch & { at: string })[]> {
  const remotes = await gitRemotes(repo);
  const format = "--format=%(refname)%00%(objectname)";
  const args = ["for-each-ref", `--contains=${commit}`, format, "refs/remotes/"];
  const { stdout } = await gitRead(repo, args, { check: true });
  return stdout.split("\n").flatMap((line) => {
    const [ref = "", at = ""] = line.split("\0");
    const remote = remotes.find((one) => ref.startsWith(`refs/remotes/${one}/`));
    return remote ? [{ remote, name: ref.slice(`refs/remotes/${remote}/`.length), at }] : [];
  });
}

/** Whether the remote's base already contains the card's commits and the local base doesn't. */
async function isMergedThere(
  repo: string,
  ref: string,
  { name, refs, isInStep }: FoundBase,
): Promise<boolean> {
  if (isInStep || (await isAncestor(repo, ref, `refs/heads/${name}`))) return false;
  return hasCommitOfItsOwn(repo, ref, refs);
}

/**
 * Asks the base's remote and its host what happened to the work, both at the same time. What they don't answer is
 * missing from the result.
 */
export async function fetchPushedWorkStatus(work: PushedWork, timeoutMs: number): Promise<PushedWorkStatus> {
  const { repo, tip, base } = work;
  const { remote, name } = base;
  const until = Date.now() + timeoutMs;
  const [isFetched, requests] = await Promise.all([
    fetchBranch(repo, remote, name, timeoutMs),
    requestsOf(work, timeoutMs),
  ]);
  const fetchMissing = async (ref: string) => {
    const args = ["fetch", "--quiet", "--end-of-options", remote, ref];
    await runDetachedGit(repo, args, { timeoutMs: Math.max(1, until - Date.now()) });
  };
  const pushedStatus = await judgeRequests(work, requests, fetchMissing);
  if (pushedStatus.landed) return { isFetched, ...pushedStatus };
  const copy = `refs/remotes/${remote}/${name}`;
  const isThere = (await refExists(repo, copy)) && (await holdsWorkOf(repo, copy, tip));
  return isThere ? { isFetched, landed: { tip, request: null } } : { isFetched, ...pushedStatus };
}

/**
 * The URL of the merged pull request that contains a card's work. Null if the host knows none. Fetches nothing from the
 * remote.
 */
export async function findMergedRequest(work: PushedWork, timeoutMs: number): Promise<string | null> {
  const { landed } = await judgeRequests(work, await requestsOf(work, timeoutMs));
  return landed?.request ?? null;
}

interface FoundRequest extends MergeRequest {
  /** The ref of the request's commits on the base's remote. Null if they should not be fetched. */
  ref: string | null;
}

/** The service that has a remote's pull requests. Null if it is unknown. */
export async function hostOf(repo: string, remote: string): Promise<IssueRemote | null> {
  const url = await gitFind(repo, ["remote", "get-url", remote]).catch(() => null);
  return url ? parseRemoteUrl(url) : null;
}

async function requestsOf({ repo, base, names }: PushedWork, timeoutMs: number): Promise<FoundRequest[]> {
  const host = await hostOf(repo, base.remote);
  if (!host) return [];
  const found = await Promise.all(
    names.map(async (branch) => {
      // Every fork has a branch with the base's name, so such a request may come from a stranger. Don't fetch its
      // commits.
      const isAnybodys = branch === base.name;
      const requests = await mergeRequestsOf(host, branch, timeoutMs);
      return requests.map((one) => ({ ...one, ref: isAnybodys ? null : refOfRequest(host, one) }));
    }),
  );
  return found.flat().filter((request) => request.base === base.name);
}

async function judgeRequests(
  { repo, tip, base }: PushedWork,
  requests: readonly FoundRequest[],
  fetchMissing?: (ref: string) => Promise<void>,
): Promise<Omit<PushedWorkStatus, "isFetched">> {
  const waiting = requests.filter(({ state }) => state !== "closed");
  if (waiting.length === 0) return {};
  const last = await lastWorkOf(repo, tip, base.refs);
  let openRequest: string | undefined;
  for (const { state, address, head, ref } of waiting) {
    // Fetch the request's commits if they are missing here, for example because a reviewer has added some.
    if (fetchMissing && ref && !(await refExists(repo, `${head}^{commit}`))) await fetchMissing(ref);
    const hasAll = head === last || (await isAncestor(repo, last, head));
    if (state === "merged" && hasAll) return { landed: { tip, request: address } };
    // Also count the request if the agent has added commits since without pushing them.
    if (state === "open" && (hasAll || (await isAncestor(repo, head, last)))) openRequest ??= address;
  }
  return openRequest === undefined ? {} : { openRequest };
}

/**
 * The newest commit that isn't just a merge of the base. A completion leaves such a merge on the card's branch if it is
 * stopped afterwards.
 */
async function lastWorkOf(repo: string, tip: string, bases: readonly string[]): Promise<string> {
  const { stdout } = await gitRead(repo, ["log", "--max-count=1", "--format=%T %P", tip], { check: true });
  const [tree, first, second, ...others] = stdout.trim().split(" ");
  if (!first || !second || others.length > 0 || (await mergedTree(repo, first, second)) !== tree) return tip;
  const areOfBase = await Promise.all(bases.map((base) => isAncestor(repo, second, base)));
  return areOfBase.includes(true) ? lastWorkOf(repo, first, bases) : tip;
}
