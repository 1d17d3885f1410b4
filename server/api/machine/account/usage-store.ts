/*
 * Fetches how much of the account's limits is used, and keeps the last snapshot in memory and in a
 * file. A refresh first loads the stored state, stops if the next attempt isn't due, and otherwise
 * asks the service, turns the answer into rows and saves the outcome. Every failure of an attempt
 * ends as a `UsageFailure`, whose delay sets the next attempt. The old snapshot survives a
 * failure, except when there is no token. Reading the snapshot sends no request, so it stays null
 * until a refresh has loaded or fetched one.
 */
import { isObject } from "../../../../common/json.js";
import { readClaudeAccessToken } from "../../../agents/usage/claude-credential.js";
import { ENDPOINTS } from "../../../lib/endpoints.js";
import { errorMessage, logWarning } from "../../../lib/log.js";
import { readJsonFile, writeJsonFile } from "../../../store/json-file.js";
import { getAccountUsagePath } from "../../../store/paths.js";
import { storedSnapshot, type UsageSnapshot, usageRows } from "./usage-rows.js";

const SUCCESS_INTERVAL_MS = 300_000;
const FAILURE_DELAY_MS = 60_000;
const RATE_LIMIT_DEFAULT_MS = 300_000;
/**
 * Limits both the wait that the service asks for and the one read from the file.
 */
const LONGEST_WAIT_MS = 3_600_000;
const REFUSED_TOKEN_DELAY_MS = 300_000;
/**
 * Without a limit, a request that hangs would block later refreshes, because they join the one
 * under way.
 */
const REQUEST_LIMIT_MS = 5_000;

/**
 * What the file holds. The time is stored too, so that a restart doesn't cut a wait short.
 */
interface StoredUsage {
  value: UsageSnapshot | null;
  /** Milliseconds since 1970. */
  nextAttemptAt: number;
}

export interface UsageStoreParts {
  now(): number;
  readToken(): Promise<string | null>;
  fetchImpl: typeof fetch;
  log(message: string): void;
  /**
   * The result is unknown because the file may hold an earlier form or nothing usable.
   */
  load(): Promise<unknown>;
  save(state: StoredUsage): Promise<void>;
}

export interface UsageStore {
  /** Asks the service how much is used, if the next request is due. Never throws. */
  refresh(): Promise<void>;
  /**
   * Returns the last snapshot, with limits that have been reset since then at zero. Null if there
   * is none.
   */
  get(): UsageSnapshot | null;
}

class UsageFailure extends Error {
  /**
   * Failures of the same kind in a row are logged once, even if their messages differ, such as
   * HTTP 500 and then 502.
   */
  readonly kind: string;
  readonly delayMs: number;

  constructor(kind: string, message: string, delayMs = FAILURE_DELAY_MS) {
    super(message);
    this.kind = kind;
    this.delayMs = delayMs;
  }
}

/** Keeps track of how much of the account's limits is used, without asking the service too often. */
export function createUsageStore({
  now,
  readToken,
  fetchImpl,
  log,
  load,
  save,
}: UsageStoreParts): UsageStore {
  let snapshot: UsageSnapshot | null = null;
  // Zero makes the first attempt due at once, unless the file names a later time.
  let nextAttemptAt = 0;
  let isLoaded = false;
  let loggedKind: string | null = null;
  let underWay: Promise<void> | null = null;

  async function loadOnce(): Promise<void> {
    if (isLoaded) return;
    // Set before the file is read, so a load that fails isn't tried again. The store then starts
    // empty.
    isLoaded = true;
    const stored = await load().catch(() => null);
    if (!isObject(stored)) return;
    snapshot = storedSnapshot(stored.value);
    const next = stored.nextAttemptAt;
    // Wait at most `LONGEST_WAIT_MS`. The clock may have been wrong when this time was stored, and the user would then
    // see old figures for days.
    if (Number.isFinite(next)) nextAttemptAt = Math.min(Number(next), now() + LONGEST_WAIT_MS);
  }

  async function attempt(): Promise<void> {
    try {
      const token = await readToken();
      if (!token) {
        // Drop the figures before throwing. They belong to an account that is no longer signed in,
        // and the other failures keep them.
        snapshot = null;
        throw new UsageFailure("no-token", "no Claude OAuth token found; usage gauges hidden");
      }
      const rows = usageRows(await askService(fetchImpl, token));
      // An answer that isn't JSON ends here as well, because `askService` returns null for it.
      if (rows.length === 0) {
        throw new UsageFailure("parse", "usage endpoint answered with an unrecognized body");
      }
      // Replace the snapshot only once there are rows, so that a bad answer leaves the old one in
      // place.
      snapshot = { rows, fetchedAt: new Date(now()).toISOString() };
      nextAttemptAt = now() + SUCCESS_INTERVAL_MS;
      loggedKind = null;
    } catch (error) {
      const failure =
        error instanceof UsageFailure
          ? error
          : new UsageFailure("unexpected", `usage refresh threw: ${errorMessage(error)}`);
      // Reads the clock again, so the delay counts from the failure and not from the start of the
      // request.
      nextAttemptAt = now() + failure.delayMs;
      if (failure.kind !== loggedKind) log(failure.message);
      loggedKind = failure.kind;
    }
  }

  async function refresh(): Promise<void> {
    await loadOnce();
    if (now() < nextAttemptAt) return;
    await attempt();
    // Saves after a failure too, which keeps the wait across a restart. If saving fails, the state
    // in memory still holds.
    await save({ value: snapshot, nextAttemptAt }).catch(() => undefined);
  }

  return {
    refresh() {
      // Callers during a refresh get the same promise. Without it, two callers could both find the
      // attempt due and send a request each.
      underWay ??= refresh().finally(() => {
        underWay = null;
      });
      return underWay;
    },
    // Works out expired limits at each call and leaves the snapshot itself as it was fetched.
    get: () => snapshot && withoutExpired(snapshot, now()),
  };
}

async function askService(fetchImpl: typeof fetch, token: string): Promise<unknown> {
  const api = process.env.PLENARA_CLAUDE_API_URL || ENDPOINTS.claudeApi;
  const response = await fetchImpl(`${api}/api/oauth/usage`, {
    headers: {
      Authorization: `Bearer ${token}`,
      "anthropic-beta": "oauth-2025-04-20",
      "Content-Type": "application/json",
    },
    signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
  }).catch((error) => {
    // A request that runs into the time limit before it is answered also ends up here.
    throw new UsageFailure("network", `usage request failed: ${errorMessage(error)}`);
  });
  const { status } = response;
  // Handle 429 and the refused token before the general check, which would give them the shorter
  // default delay.
  if (status === 429) {
    const waitMs = rateLimitWaitMs(response.headers.get("retry-after"));
    const seconds = Math.round(waitMs / 1000);
    throw new UsageFailure("429", `usage endpoint rate-limited this token; next try in ${seconds}s`, waitMs);
  }
  if (status === 401 || status === 403) {
    const message = `usage endpoint refused the token (HTTP ${status}); waiting for the CLI to refresh it`;
    throw new UsageFailure("auth", message, REFUSED_TOKEN_DELAY_MS);
  }
  if (!response.ok) throw new UsageFailure("http", `usage endpoint returned HTTP ${status}`);
  return response.json().catch(() => null);
}

function rateLimitWaitMs(retryAfter: string | null): number {
  // A missing header becomes 0 and a date becomes NaN, so both lead to the default. "120" gives
  // 120,000 ms, and "7200" is cut to 3,600,000.
  const seconds = Number(retryAfter);
  const waitMs = Number.isFinite(seconds) && seconds > 0 ? seconds * 1000 : RATE_LIMIT_DEFAULT_MS;
  return Math.min(waitMs, LONGEST_WAIT_MS);
}

/** Sets the usage of a limit to zero once its reset time has passed. */
function withoutExpired({ rows, fetchedAt }: UsageSnapshot, now: number): UsageSnapshot {
  // A reset time that can't be parsed gives NaN, which compares as false, so such a limit keeps
  // its figures.
  const isExpired = (resetsAt: string | null) => resetsAt !== null && Date.parse(resetsAt) <= now;
  return {
    rows: rows.map((row) =>
      isExpired(row.resetsAt) ? { ...row, utilization: 0, resetsAt: null, severity: null } : row,
    ),
    fetchedAt,
  };
}

/** How much is used of the limits of the account that the agent is signed in to. */
export const accountUsage = createUsageStore({
  now: Date.now,
  readToken: readClaudeAccessToken,
  fetchImpl: fetch,
  log: (message) => logWarning("account-usage", message),
  load: () => readJsonFile(getAccountUsagePath()),
  save: (state) => writeJsonFile(getAccountUsagePath(), state, { flush: false }),
});
