/*
 * Turns the access checks that a deploy needs into a list of labelled results. It first picks the
 * keys that apply, then runs their checks in parallel, each with its own time limit. Passed and
 * failed outcomes go into a map that the whole process shares, and are reused for five minutes. An
 * error or a timeout becomes an unknown outcome instead of a rejected promise.
 */
import type { DeployCheck, DeployCheckKey } from "../../../../common/deploy/records.js";
import { isFresh } from "../../../lib/fresh.js";
import { errorMessage } from "../../../lib/log.js";
import type { AccessOperations } from "./operations.js";
import { type CheckOutcome, type PreflightInput, runDeployCheck } from "./run-check.js";

export type { PreflightInput } from "./run-check.js";

const LABELS: Record<DeployCheckKey, string> = {
  permission: "Deploy permission",
  tools: "GitHub CLI",
  repo: "Repository access",
  hosting: "Hosting",
  domain: "Domain",
  wordpress: "WordPress",
};

const CHECK_LIMIT_MS = 10_000;
const KEPT_MS = 300_000;

/** The checks' results of the last few minutes. Unknown results aren't kept, so that their checks run again. */
const kept = new Map<string, { outcome: CheckOutcome; at: number }>();

/** Call this when the user signs out, because the next user may have different access. */
export function forgetAccessChecks(): void {
  kept.clear();
}

/**
 * Checks whether the user and this machine have the access that a deploy needs. Returns the results in the order of the
 * keys. Never throws.
 */
export async function deployPreflight(
  input: PreflightInput,
  ask: AccessOperations,
  limitMs = CHECK_LIMIT_MS,
): Promise<DeployCheck[]> {
  const identity = await ask.identity();
  return Promise.all(
    keysFor(input).map(async (key) => {
      const outcome = await outcomeOf(key, input, ask, identity, limitMs);
      return { key, label: LABELS[key], ...outcome };
    }),
  );
}

function keysFor({ site, environment, domain, keys }: PreflightInput): DeployCheckKey[] {
  const all: readonly DeployCheckKey[] = keys ?? [
    ...(["permission", "tools", "repo", "hosting", "domain"] as const),
    ...(site.wpSiteId ? (["wordpress"] as const) : []),
  ];
  const isProduction = environment === "production";
  // Applies to the caller's keys too, so the result can be shorter than `keys`. For staging,
  // ["hosting", "repo"] leaves just "repo".
  return all.filter((key) => {
    if (key === "hosting") return isProduction;
    return key !== "domain" || (isProduction && Boolean(domain));
  });
}

async function outcomeOf(
  key: DeployCheckKey,
  input: PreflightInput,
  ask: AccessOperations,
  identity: string,
  limitMs: number,
): Promise<CheckOutcome> {
  const { site, targetId, domain, checkOutput } = input;
  const subject = [site.repo, site.repoPath, site.wpSiteId, targetId, domain, checkOutput === false];
  // Null and undefined parts become empty strings, and the NUL between parts keeps "ab", "c" apart
  // from "a", "bc". The identity is a part, so that a result isn't reused for another user.
  const id = [identity, key, ...subject].map((part) => String(part ?? "")).join("\0");
  const last = kept.get(id);
  if (last && !input.fresh && isFresh(last.at, KEPT_MS, ask.now())) return last.outcome;
  const outcome = await withLimit(limitMs, (signal) => runDeployCheck(key, input, ask, signal));
  // A `fresh` request skips the lookup above but still stores its outcome, so that later requests
  // get the newer one.
  if (outcome.status !== "unknown") kept.set(id, { outcome, at: ask.now() });
  return outcome;
}

async function withLimit(
  limitMs: number,
  check: (signal: AbortSignal) => Promise<CheckOutcome>,
): Promise<CheckOutcome> {
  const unknown = (detail: string): CheckOutcome => ({ status: "unknown", detail, grantedBy: null });
  const controller = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<CheckOutcome>((resolve) => {
    timer = setTimeout(() => {
      // Resolves before aborting, so that the timeout wins the race against any error that the
      // abort causes in the check.
      resolve(unknown(`Timed out after ${limitMs / 1000} s`));
      controller.abort();
    }, limitMs);
  });
  try {
    return await Promise.race([check(controller.signal), late]);
  } catch (error) {
    return unknown(errorMessage(error) || "The check could not run.");
  } finally {
    // Without this, the timer of a finished check would still fire later and abort its signal.
    clearTimeout(timer);
  }
}
