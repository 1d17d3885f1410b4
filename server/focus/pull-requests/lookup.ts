/*
 * Looks up a branch's pull request with gh and turns the reply, or the way it failed, into one of
 * a few result kinds. A failed run is classified by its error text; a successful one is parsed
 * from JSON and reduced to known values. Callers normally go through the process-wide cache at the
 * end, which keeps the pending promise of each folder and branch, so simultaneous requests start a
 * single gh run.
 */
import { isObject, parseJson } from "../../../common/json.js";
import { type GhRun, runGh } from "./run-gh.js";

export interface PullRequestInfo {
  number: number;
  title: string;
  url: string;
  state: "OPEN" | "MERGED" | "CLOSED";
  isDraft: boolean;
  baseRef: string;
  headRef: string;
  reviewDecision: "APPROVED" | "CHANGES_REQUESTED" | "REVIEW_REQUIRED" | null;
  mergeable: "MERGEABLE" | "CONFLICTING" | "UNKNOWN";
  checks: "none" | "fail" | "pending" | "pass";
  additions: number;
  deletions: number;
}

export type PullRequestLookup =
  /** `pr` is null if the branch has no pull request. */
  | { kind: "ok"; pr: PullRequestInfo | null }
  | { kind: "error"; message: string }
  | { kind: "no-gh" }
  | { kind: "not-authed" }
  | { kind: "no-remote" };

/**
 * These are gh's own field names. `toPullRequest` reads the same names, so a field added there
 * must also be requested here.
 */
const FIELDS = [
  ...["number", "title", "url", "state", "isDraft", "baseRefName", "headRefName", "reviewDecision"],
  ...["mergeable", "statusCheckRollup", "additions", "deletions"],
].join(",");
const MESSAGE_CHARACTERS = 500;

export async function lookupPullRequest(folder: string, branch: string): Promise<PullRequestLookup> {
  const run = await runGh(["pr", "view", branch, "--json", FIELDS], folder);
  if (run.exitCode !== 0) {
    const kind = classifyGhFailure(run);
    if (kind === "no-pr") return { kind: "ok", pr: null };
    // Only the general error carries gh's text, cut to 500 characters. The other kinds explain
    // themselves.
    return kind === "error" ? { kind, message: run.stderr.trim().slice(0, MESSAGE_CHARACTERS) } : { kind };
  }
  const pr = toPullRequest(parseJson(run.stdout));
  if (!pr) return { kind: "error", message: "gh returned something other than a pull request" };
  // Check the branch, because `gh` returns pull request number 123 for a branch called "123".
  return { kind: "ok", pr: pr.headRef === branch ? pr : null };
}

/**
 * The first entry with a matching phrase wins, so the order matters if an error text fits several.
 * The phrases must be in lower case, because they are compared with lower-cased text.
 */
const FAILURES: [kind: "no-gh" | "not-authed" | "no-pr" | "no-remote", words: string[]][] = [
  ["no-gh", ["command not found", "gh is not installed"]],
  ["not-authed", ["gh auth login", "not logged into", "authentication required"]],
  ["no-pr", ["no pull requests found"]],
  ["no-remote", ["could not determine", "no git remote", "not a github repository"]],
];

/**
 * A missing program is recognised by its code before any text is read. A text that contains "gh
 * auth login" gives "not-authed", and one without a known phrase gives "error".
 */
export function classifyGhFailure({ stderr, code }: Pick<GhRun, "stderr" | "code">) {
  if (code === "ENOENT") return "no-gh";
  const said = stderr.toLowerCase();
  return FAILURES.find(([, words]) => words.some((word) => said.includes(word)))?.[0] ?? "error";
}

/**
 * Only a numeric `number` is required. Other fields that are absent or of the wrong type get a
 * neutral value, such as an empty text, 0 or "UNKNOWN".
 */
function toPullRequest(value: unknown): PullRequestInfo | null {
  if (!isObject(value) || typeof value.number !== "number") return null;
  const text = (key: string) => (typeof value[key] === "string" ? value[key] : "");
  const count = (key: string) => (typeof value[key] === "number" ? value[key] : 0);
  // Returns null for a value outside the list, so an unfamiliar word never gets into the typed
  // result. An empty review decision becomes null this way.
  const oneOf = <T extends string>(key: string, known: readonly T[]) =>
    known.find((word) => word === value[key]) ?? null;
  return {
    number: value.number,
    title: text("title"),
    url: text("url"),
    state: oneOf("state", ["MERGED", "CLOSED"]) ?? "OPEN",
    isDraft: value.isDraft === true,
    baseRef: text("baseRefName"),
    headRef: text("headRefName"),
    reviewDecision: oneOf("reviewDecision", ["APPROVED", "CHANGES_REQUESTED", "REVIEW_REQUIRED"]),
    mergeable: oneOf("mergeable", ["MERGEABLE", "CONFLICTING"]) ?? "UNKNOWN",
    checks: checksState(value.statusCheckRollup),
    additions: count("additions"),
    deletions: count("deletions"),
  };
}

/**
 * The rollup mixes two shapes: check runs have a `conclusion`, and commit statuses have a `state`.
 * That is why there are separate sets, and why each check is tested for both.
 */
const FAILED = new Set<unknown>(["FAILURE", "CANCELLED", "TIMED_OUT", "ACTION_REQUIRED"]);
const FAILED_STATES = new Set<unknown>(["FAILURE", "ERROR"]);
const PENDING_STATES = new Set<unknown>(["PENDING", "IN_PROGRESS", "QUEUED", "WAITING", "EXPECTED"]);

export function checksState(rollup: unknown): PullRequestInfo["checks"] {
  const checks = Array.isArray(rollup) ? rollup.filter(isObject) : [];
  // A rollup that isn't a list, or holds no objects, counts as having no checks.
  if (checks.length === 0) return "none";
  const hasFailed = checks.some(
    ({ conclusion, state }) => FAILED.has(conclusion) || FAILED_STATES.has(state),
  );
  if (hasFailed) return "fail";
  // A check run that is still going has no conclusion yet, and it has no state either. A finished
  // one such as "SKIPPED" is neither failed nor pending, so it passes.
  const isPending = checks.some(
    ({ conclusion, state }) => PENDING_STATES.has(state) || (!conclusion && !state),
  );
  return isPending ? "pending" : "pass";
}

interface Kept {
  at: number;
  value: Promise<PullRequestLookup>;
}

const KEPT_MS = 60_000;

/** Caches the pull request of each branch for a minute. Calls in the meantime share the same result. */
export class PullRequestCache {
  private readonly entries = new Map<string, Kept>();

  constructor(
    private readonly lookup = lookupPullRequest,
    private readonly now = Date.now,
  ) {}

  get(folder: string, branch: string): Promise<PullRequestLookup> {
    const at = this.now();
    // Neither a path nor a branch name can contain the NUL character, so two different pairs can't
    // produce the same key.
    const key = `${folder}\0${branch}`;
    const kept = this.entries.get(key);
    if (kept && at - kept.at < KEPT_MS) return kept.value;
    // Clears out expired entries of all branches, but only when a new lookup is due. Without this,
    // branches that nobody asks about again would stay in the map.
    for (const [old, entry] of this.entries) if (at - entry.at >= KEPT_MS) this.entries.delete(old);
    // Turns a rejection into an error result. The stored promise therefore doesn't reject, and a
    // failure is kept for the minute just like a success.
    const value = this.lookup(folder, branch).catch(
      (error: unknown): PullRequestLookup => ({
        kind: "error",
        message: error instanceof Error ? error.message : String(error),
      }),
    );
    // Stored before the lookup has finished, so that later callers join it. The minute counts from
    // the start of the lookup.
    this.entries.set(key, { at, value });
    return value;
  }
}

const cache = new PullRequestCache();

export function cachedPullRequest(folder: string, branch: string): Promise<PullRequestLookup> {
  return cache.get(folder, branch);
}
