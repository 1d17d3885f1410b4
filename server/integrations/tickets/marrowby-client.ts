/*
 * Calls Marrowby's integration API and checks the shape of what comes back. A call passes through
 * up to three layers: `request` sends it and turns refusals and missing answers into a
 * `MarrowbyError`, `send` also insists on a `data` field, and `ask` also checks that field against
 * a schema. Methods whose result doesn't matter stop at an earlier layer. The address and token
 * are fixed when the client is created, so new credentials need a new client.
 */
import { z } from "zod";
import { isObject, parseJson } from "../../../common/json.js";
import { outsideLine } from "../../../common/outside/words.js";
import { TICKET_KEY_PATTERN } from "../../../common/tickets.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { askService, NoAnswerError } from "../../lib/ask-service.js";
import { getPkgVersion } from "../../lib/program.js";
import { bearer } from "../../store/tokens/bearer.js";
import type { MarrowbyCredentials } from "../../store/tokens/marrowby.js";
import { MarrowbyError } from "./marrowby-error.js";

const LIMIT_MS = 10_000;

/**
 * Loose objects accept fields that aren't listed here. `catch` replaces an unusable value, so a
 * missing name becomes "" and doesn't fail the response. `email` and `timezone` may be null or
 * absent, but another type is an error.
 */
const userSchema = z.looseObject({
  name: z.string().catch(""),
  email: z.string().nullish(),
  timezone: z.string().nullish(),
});
/**
 * `key` has no fallback because later requests need it. One project without a key makes the whole
 * list fail.
 */
const projectSchema = z.looseObject({
  key: z.string(),
  name: z.string().catch(""),
  account: z.string().optional().catch(undefined),
});
const statusSchema = z.looseObject({ name: z.string() });
/**
 * `outsideLine` runs only on a summary that is a string; anything else becomes "".
 */
const issueSchema = z.looseObject({
  key: z.string(),
  summary: z.string().transform(outsideLine).catch(""),
  status: z.string().catch(""),
  status_category: z.string().optional().catch(undefined),
});
const tagSchema = z.looseObject({ id: z.number().int(), name: z.string().catch("") });
const entrySchema = z.looseObject({
  id: z.union([z.number(), z.string()]),
  time_spent: z.looseObject({ seconds: z.number() }),
});

export type MarrowbyProject = z.infer<typeof projectSchema>;

/** A time entry as Marrowby expects it. */
export interface MarrowbyTimeEntry {
  issueKey: string;
  startedAt: string;
  endedAt: string;
  durationSeconds: number;
  description: string;
  tagIds: readonly number[];
  /** Whether the user may have worked on something else at the same time. */
  allowOverlap: boolean;
  /** Marrowby keeps only one entry per id, so a repeated request creates no second one. */
  entryId: string;
  cardId?: string | undefined;
  sessionId?: string | undefined;
  /** Who did the work, such as the agent's model. */
  agent?: string | undefined;
}

export type TicketActivity = "working" | "review" | "idle";

/**
 * Derived from the function below, so a method added there is part of the type at once.
 */
export type MarrowbyClient = ReturnType<typeof createMarrowbyClient>;

interface ClientOptions {
  fetchFn?: typeof fetch | undefined;
  /** Aborts all running requests. */
  signal?: AbortSignal | undefined;
}

/** Creates a client for Marrowby, which has the tickets and time entries. Every failure is a `MarrowbyError`. */
export function createMarrowbyClient(
  { baseUrl, apiToken }: MarrowbyCredentials,
  { fetchFn, signal }: ClientOptions = {},
) {
  // Each path starts with a slash of its own, so one at the end of the address would be doubled.
  const base = withoutTrailingSlashes(baseUrl);

  async function request(method: string, path: string, json?: unknown) {
    const answer = await askService(`${base}/api/v1/integration${path}`, {
      method,
      headers: { authorization: bearer(apiToken) },
      json,
      limitMs: LIMIT_MS,
      signal,
      fetchFn,
    }).catch((error: unknown) => {
      if (!(error instanceof NoAnswerError)) throw error;
      const message = `Could not reach Marrowby at ${base}: ${error.message}`;
      // Status 0 means that no answer came. The last argument tells the caller whether the request
      // may have arrived, which matters before repeating a POST.
      throw new MarrowbyError(message, 0, {}, error.mayHaveArrived);
    });
    const { status, ok, text } = answer;
    // Parsed before the status is checked, because a refusal can explain itself in JSON too.
    const body = parseJson(text);
    if (!ok) {
      // `Object(null)` is an empty object, so this also works if the body has no `error`.
      const { message, errors } = Object(isObject(body) ? body.error : null);
      const sentence = typeof message === "string" && message ? message : undefined;
      const failure = sentence ?? `Marrowby ${method} ${path} failed with ${status}`;
      // After a status of 500 or more, the request may still have had an effect. A lower one
      // counts as a plain refusal.
      throw new MarrowbyError(failure, status, isObject(errors) ? errors : {}, status >= 500);
    }
    return { status, data: isObject(body) ? body.data : undefined };
  }

  async function send(method: string, path: string, json?: unknown) {
    const answer = await request(method, path, json);
    // Another server or a sign-in page can answer with a success status too. Without `data` it
    // isn't taken for Marrowby. A `data` of null passes here.
    if (answer.data === undefined) throw notMarrowby(answer.status);
    return answer;
  }

  const notMarrowby = (status: number) =>
    new MarrowbyError(`${base} did not answer like Marrowby. Check the address.`, status);

  async function ask<T>(schema: z.ZodType<T>, method: string, path: string, json?: unknown): Promise<T> {
    const { status, data } = await send(method, path, json);
    return read(schema, status, data);
  }

  // Separate from `ask`, because `logTimeEntry` needs the status as well as the checked data.
  function read<T>(schema: z.ZodType<T>, status: number, data: unknown): T {
    const result = schema.safeParse(data);
    if (!result.success) throw notMarrowby(status);
    return result.data;
  }

  return {
    whoami: () => ask(userSchema, "GET", "/whoami"),
    resolveProject: (remote: string) =>
      ask(z.array(projectSchema), "GET", `/projects/resolve?remote=${encodeURIComponent(remote)}`),
    // A search of only spaces is trimmed to "", which `queryOf` leaves out, so all projects are
    // asked for.
    listProjects: (q = "") => ask(z.array(projectSchema), "GET", `/projects${queryOf({ q: q.trim() })}`),
    listProjectStatuses: (project: string) =>
      ask(z.array(statusSchema), "GET", `/projects/${encodeURIComponent(project)}/statuses`),
    createIssue: (project: string, { summary }: { summary: string }) =>
      ask(issueSchema, "POST", `/projects/${encodeURIComponent(project)}/issues`, { summary }),
    searchIssues: (project: string, search: { q?: string | undefined; statusCategory?: string } = {}) => {
      const query = queryOf({ q: search.q?.trim(), status_category: search.statusCategory });
      return ask(z.array(issueSchema), "GET", `/projects/${encodeURIComponent(project)}/issues${query}`);
    },
    // `async` matters here and below: `checkedKey` throws at once, and this turns the throw into a
    // rejected promise, like any other failure.
    getIssue: async (key: string) => ask(issueSchema, "GET", `/issues/${checkedKey(key)}`),
    addComment: async (key: string, text: string) => {
      await send("POST", `/issues/${checkedKey(key)}/comments`, { body: text });
    },
    moveIssueToStatus: async (key: string, status: string, client: string) => {
      await send("POST", `/issues/${checkedKey(key)}/status`, { status, client });
    },
    reportActivity: async (
      key: string,
      { state, client, cardId }: { state: TicketActivity; client: string; cardId: string },
    ) => {
      // Uses `request` and not `send`, so a success without `data` is enough.
      await request("POST", `/issues/${checkedKey(key)}/activity`, { state, client, card_id: cardId });
    },
    listTags: () => ask(z.array(tagSchema), "GET", "/tags"),
    /** `replayed`: Marrowby already had this entry and left it unchanged. */
    logTimeEntry: async (entry: MarrowbyTimeEntry) => {
      const { status, data } = await send("POST", "/time-entries", entryBody(entry));
      // Status 200 means that Marrowby knew the `entryId` already. Any other success status counts
      // as a new entry.
      return { entry: read(entrySchema, status, data), replayed: status === 200 };
    },
  };
}

/**
 * Translates to Marrowby's field names. Optional ids that are undefined disappear when the object
 * is written as JSON.
 */
function entryBody(entry: MarrowbyTimeEntry): object {
  return {
    issue_key: entry.issueKey,
    started_at: entry.startedAt,
    ended_at: entry.endedAt,
    duration_seconds: entry.durationSeconds,
    description: entry.description,
    tag_ids: entry.tagIds,
    allow_overlap: entry.allowOverlap,
    source: {
      client: "plenara",
      client_version: getPkgVersion(),
      entry_id: entry.entryId,
      card_id: entry.cardId,
      session_id: entry.sessionId,
      agent: entry.agent,
    },
  };
}

/** Leaves out empty values. */
function queryOf(values: Record<string, string | undefined>): string {
  // Both undefined and "" are left out: a `q` of "a b" without a status category gives "?q=a%20b".
  // Names aren't encoded, so they must be plain words, as they are in the calls above.
  const given = Object.entries(values).flatMap(([name, value]) =>
    value ? [`${name}=${encodeURIComponent(value)}`] : [],
  );
  return given.length > 0 ? `?${given.join("&")}` : "";
}

/**
 * Keys go into the path without encoding, so one that doesn't fit the pattern is refused before a
 * request is sent. The 422 is set here and doesn't come from Marrowby.
 */
function checkedKey(key: string): string {
  if (TICKET_KEY_PATTERN.test(key)) return key;
  throw new MarrowbyError(`"${key}" is not a Marrowby ticket key.`, 422);
}
