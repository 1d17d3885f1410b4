import { tmpdir } from "node:os";
import type { IssueRemote } from "../../../common/parse-remote-url.js";
import { runProcess } from "../../lib/process/run-process.js";
import { localBranchName, shortNameOf } from "./refs.js";
import { gitRead } from "./run-git.js";

/** Whether a card's work reached its base without this program, and how that shows. */
export type LandedUpstream =
  | { landed: false }
  | {
      landed: true;
      via: "base-contains" | "merge-request";
      /** The base ref, or the merge request's address. */
      ref: string;
    };

type Landed = Extract<LandedUpstream, { landed: true }> & {
  /** Milliseconds since the epoch. */
  checkedAt: number;
};

const LIMITS = { timeoutMs: 20_000, maxBytes: 4 * 1024 * 1024 };
const NOT_LANDED: LandedUpstream = { landed: false };
const HEADS = "refs/heads/";
const ORIGIN = "refs/remotes/origin/";

export interface UpstreamQuestion {
  repoPath: string;
  branch: string;
  baseRef: string;
  /** Where the project's origin keeps its merge requests. */
  remote: IssueRemote | null;
}

/** Never throws: what can't be found out has not landed. */
export async function detectMergedUpstream(question: UpstreamQuestion): Promise<LandedUpstream> {
  try {
    return await detect(question);
  } catch {
    return NOT_LANDED;
  }
}

async function detect({ repoPath, branch, baseRef, remote }: UpstreamQuestion): Promise<LandedUpstream> {
  if (!branch || !baseRef) return NOT_LANDED;
  const name = localBranchName(baseRef, ["origin"]);
  const [base, side] = await Promise.all([
    firstRef(repoPath, [`${ORIGIN}${name}`, `${HEADS}${name}`, baseRef]),
    firstRef(repoPath, [`${HEADS}${branch}`, `${ORIGIN}${branch}`]),
  ]);
  if (!base) return NOT_LANDED;
  if (side) {
    const diff = ["diff", "--quiet", "--no-ext-diff", "--no-textconv", "--end-of-options", base, side];
    const { code } = await gitRead(repoPath, diff, LIMITS);
    return code === 0 ? { landed: true, via: "base-contains", ref: shortNameOf(base) } : NOT_LANDED;
  }
  // Only a branch that is gone everywhere is looked for among the requests that were merged.
  const address = remote && (await findMergeRequest(remote, branch));
  return address ? { landed: true, via: "merge-request", ref: address } : NOT_LANDED;
}

async function firstRef(repo: string, names: readonly string[]): Promise<string | null> {
  for (const name of names) {
    const args = ["rev-parse", "--verify", "--quiet", "--end-of-options", `${name}^{commit}`];
    if ((await gitRead(repo, args, LIMITS)).code === 0) return name;
  }
  return null;
}

async function findMergeRequest({ provider, repo }: IssueRemote, branch: string): Promise<string | null> {
  return provider === "gitlab"
    ? firstMerged(
        [
          "glab",
          "mr",
          "list",
          "-R",
          repo,
          "--source-branch",
          branch,
          "--merged",
          "-F",
          "json",
          "--per-page",
          "5",
        ],
        { state: "merged", mergedAt: "merged_at", address: "web_url" },
      )
    : firstMerged(
        [
          "gh",
          "pr",
          "list",
          "--repo",
          repo,
          "--head",
          branch,
          "--state",
          "merged",
          "--json",
          "url,state,mergedAt",
          "--limit",
          "5",
        ],
        { state: "MERGED", mergedAt: "mergedAt", address: "url" },
      );
}

async function firstMerged(
  [tool = "", ...args]: string[],
  fields: { state: string; mergedAt: string; address: string },
): Promise<string | null> {
  // Named by its words alone, the repository needs no folder, whose settings the tool would read.
  const { code, stdout } = await runProcess(tool, args, { ...LIMITS, cwd: tmpdir() });
  const requests: unknown = code === 0 ? JSON.parse(stdout) : null;
  if (!Array.isArray(requests)) return null;
  for (const request of requests) {
    const row = new Map<string, unknown>(Object.entries(Object(request)));
    const isMerged = row.get("state") === fields.state || typeof row.get(fields.mergedAt) === "string";
    const address = row.get(fields.address);
    if (isMerged && typeof address === "string" && address) return address;
  }
  return null;
}

const landed = new Map<string, Landed>();

/** Keeps what was found out about a card for as long as the server runs. */
export function recordLanded(taskId: string, result: LandedUpstream): void {
  if (result.landed) landed.set(taskId, { ...result, checkedAt: Date.now() });
  else landed.delete(taskId);
}

export function landedFor(taskId: string): Landed | undefined {
  return landed.get(taskId);
}

export function allLanded(): Record<string, Landed> {
  return Object.fromEntries(landed);
}

/** Forgets one card, or all of them. */
export function forgetLanded(taskId?: string | null): void {
  if (taskId) landed.delete(taskId);
  else landed.clear();
}
