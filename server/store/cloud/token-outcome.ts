import { createHash } from "node:crypto";
import type { CloudAccess } from "../context.js";
import { getBrainToken, reloadBrainToken } from "../tokens/minted-tokens.js";
import { workspaceAnswered, workspaceSuspended } from "./workspace-claim.js";

/**
 * Returns the start of the token's digest, which identifies the token without revealing it. Null if the token is empty.
 */
export function tokenFingerprint(token: string): string | null {
  const text = token.trim();
  return text ? createHash("sha256").update(text).digest("hex").slice(0, 12) : null;
}

let rejectedFingerprint: string | null = null;
/** Fingerprints of tokens that were replaced by a newer stored one while this process ran. */
const replaced = new Set<string>();

export function forgetTokenOutcomes(): void {
  rejectedFingerprint = null;
  replaced.clear();
}

/** Checks whether the team cloud refused this token as invalid when it was last used. */
export function isTokenRejected(fingerprint: string | null): boolean {
  return fingerprint !== null && fingerprint === rejectedFingerprint;
}

/** The error code with which the team cloud's tool servers refuse a token. */
const REFUSED_TOKEN = -32001;

export function isInvalidTokenRefusal(status: number, body: unknown): boolean {
  const error = memberOf(body, "error");
  return (
    (status === 403 && error === "Invalid API token") ||
    (status === 401 && memberOf(error, "code") === REFUSED_TOKEN)
  );
}

function memberOf(body: unknown, key: string): unknown {
  return typeof body === "object" && body !== null ? Reflect.get(body, key) : undefined;
}

/** Remembers how the team cloud answered a token, so that sessions and screens can show that it was refused. */
export function recordTokenOutcome(token: string, status: number, body: unknown): void {
  const fingerprint = tokenFingerprint(token);
  if (!fingerprint) return;
  const isCurrent = token === getBrainToken();
  if (status >= 200 && status < 300) {
    if (rejectedFingerprint === fingerprint) rejectedFingerprint = null;
    if (isCurrent) workspaceAnswered();
  } else if (status === 402 && memberOf(body, "code") === "brain_suspended") {
    if (isCurrent) workspaceSuspended();
  } else if (isInvalidTokenRefusal(status, body)) {
    rejectedFingerprint = fingerprint;
  }
}

const reloading = new Map<string, Promise<boolean>>();

/**
 * Call this after a refusal. Returns the newer token that this machine now stores for this cloud. Null if there is
 * none.
 */
export async function refreshBrainToken({ workersUrl, apiToken }: CloudAccess): Promise<string | null> {
  const wasCurrent = apiToken === getBrainToken();
  let reload = reloading.get(workersUrl);
  if (!reload) {
    reload = reloadToken(workersUrl).finally(() => reloading.delete(workersUrl));
    reloading.set(workersUrl, reload);
  }
  if (!(await reload)) return null;
  const fingerprint = tokenFingerprint(apiToken);
  // Don't replace a token from elsewhere, such as a client organization's, because the stored token isn't a newer
  // version of it.
  if (!wasCurrent && !(fingerprint && replaced.has(fingerprint))) return null;
  const current = getBrainToken();
  return current && current !== apiToken ? current : null;
}

/** Reads the stored token again. Returns false if it couldn't be read or is for another cloud. */
async function reloadToken(workersUrl: string): Promise<boolean> {
  const before = getBrainToken();
  try {
    if (!(await reloadBrainToken(workersUrl))) return false;
  } catch {
    return false;
  }
  const fingerprint = tokenFingerprint(before);
  const current = getBrainToken();
  if (fingerprint && current && before !== current) {
    replaced.add(fingerprint);
    process.stderr.write(
      "cloud: the Worker refused the brain token; switched to the newer one this machine stores\n",
    );
  }
  return true;
}

/**
 * Returns what is wrong with the token that a running session got when it started. Null if nothing is. With the stdio
 * transport, its tool servers ask this program for the token, so an old one does no harm.
 */
export function tokenFingerprintState(
  recorded: string | null | undefined,
  current: string | null,
  isRejected: boolean,
  hasStdioTransport: boolean,
): "rejected" | "stale" | null {
  if (!recorded || !current) return null;
  if (isRejected) return "rejected";
  return recorded === current || hasStdioTransport ? null : "stale";
}
