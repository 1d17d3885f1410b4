import { createHash } from "node:crypto";
import type { CloudAccess } from "../context.js";
import { getBrainToken, reloadBrainToken } from "../tokens/minted-tokens.js";
import { workspaceAnswered, workspaceSuspended } from "./workspace-claim.js";

/** Tells tokens apart without telling them: the beginning of a digest. Null for an empty token. */
export function tokenFingerprint(token: string): string | null {
  const text = token.trim();
  return text ? createHash("sha256").update(text).digest("hex").slice(0, 12) : null;
}

let rejectedFingerprint: string | null = null;
/** Tokens that a newer stored one replaced while this process ran. */
const replaced = new Set<string>();

export function forgetTokenOutcomes(): void {
  rejectedFingerprint = null;
  replaced.clear();
}

/** Whether the team cloud's last word on this token was that it is invalid. */
export function isTokenRejected(fingerprint: string | null): boolean {
  return fingerprint !== null && fingerprint === rejectedFingerprint;
}

/** Its tool servers for agents say it in the words of their protocol. */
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

/** Remembers how the team cloud answered a token, so that sessions and screens can tell a refused one. */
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

/** After a refusal: the newer token for this cloud that the machine stores by now, or null. */
export async function refreshBrainToken({ workersUrl, apiToken }: CloudAccess): Promise<string | null> {
  const wasCurrent = apiToken === getBrainToken();
  let reload = reloading.get(workersUrl);
  if (!reload) {
    reload = reloadToken(workersUrl).finally(() => reloading.delete(workersUrl));
    reloading.set(workersUrl, reload);
  }
  if (!(await reload)) return null;
  const fingerprint = tokenFingerprint(apiToken);
  // A token of another origin, such as a client organization's, has no successor here.
  if (!wasCurrent && !(fingerprint && replaced.has(fingerprint))) return null;
  const current = getBrainToken();
  return current && current !== apiToken ? current : null;
}

/** False when nothing is known of a token for this cloud. */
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
 * How a running session stands to the team cloud, which got its token when it started. Over stdio its servers
 * ask this program for the token, so there an old one does no harm.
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
