/*
 * Answers a ticket and time API over HTTP from one state object in memory. The route handlers read
 * and change that object on each request, and the caller gets the same object back, so what a test
 * sets is in the next reply and what a client sends can be read at once. A check on the token
 * comes with the routes and covers the MCP endpoint too; only paths for signing in are exempt.
 */
import type { CloudReply, CloudRequest } from "./cloud-http.js";
import { openService, type Service, type ServiceRoute } from "./service.js";

export interface MarrowbyTicket {
  key: string;
  summary: string;
  status: string;
}

/** The ticket and time service. Tests may read and change its whole state. */
export interface MarrowbyService extends Service {
  /** All accepted tokens. */
  tokens: Set<string>;
  userName: string;
  projects: { key: string; name: string; account?: string; remotes: string[] }[];
  /**
   * Under each ticket's own `key`. The number of tickets here also sets the number of the next
   * one.
   */
  tickets: Map<string, MarrowbyTicket>;
  /** Statuses that a ticket can't change to. */
  closedStatuses: Set<string>;
  /** Time entries exactly as they were sent. */
  entries: Record<string, unknown>[];
  comments: { key: string; body: string }[];
  /** The agent states that were reported for tickets, the newest last. */
  activities: { key: string; state: string }[];
  tags: { id: number; name: string }[];
}

/**
 * Offered for every project alike. A status change isn't compared with this list, so a ticket can
 * take a name that isn't in it.
 */
const STATUSES = ["To Do", "Planned", "In Progress", "Under Review", "Blocked", "Done"];
const API = "/api/v1/integration";

/** The routes with which a machine gets a token for its signed-in user, and revokes it. */
export const ticketTokenRoutes: readonly ServiceRoute[] = [
  [
    "POST /api/v1/auth/quellan/token",
    () => ({ status: 201, json: { data: { plain_text_token: "ticket-token" } } }),
  ],
  ["DELETE /api/v1/integration/token", () => ({ status: 204 })],
];

export async function openMarrowby(): Promise<MarrowbyService> {
  // The token is the one that `ticketTokenRoutes` hands out, so a machine that has just fetched it
  // is accepted.
  const state: Omit<MarrowbyService, keyof Service> = {
    tokens: new Set(["ticket-token"]),
    userName: "Ada",
    projects: [{ key: "SHOP", name: "Shop", remotes: [] }],
    tickets: new Map(),
    closedStatuses: new Set(),
    entries: [],
    comments: [],
    activities: [],
    tags: [
      { id: 1, name: "Development" },
      { id: 2, name: "Meeting" },
    ],
  };
  const data = (value: unknown, status = 200): CloudReply => ({ status, json: { data: value } });
  const refusal = (status: number, message: string, errors = {}): CloudReply => ({
    status,
    json: { error: { message, errors } },
  });
  // `Object()` turns a missing body into an empty object, so an absent field reads as "" instead
  // of throwing. Other values become text: 12 is "12".
  const field = (request: CloudRequest, name: string) => String(Object(request.body)[name] ?? "");
  const view = (ticket: MarrowbyTicket) => ({
    ...ticket,
    status_category: ticket.status === "To Do" ? "todo" : ticket.status === "Done" ? "done" : "open",
  });
  // Replies 404 for an unknown key before `answer` runs, so the handlers that use it can rely on a
  // ticket.
  const ofTicket = (key: string, answer: (ticket: MarrowbyTicket) => CloudReply): CloudReply => {
    const ticket = state.tickets.get(key);
    return ticket ? answer(ticket) : refusal(404, `There is no ticket ${key}.`);
  };

  const service = await openService(
    [
      ...ticketTokenRoutes,
      [`GET ${API}/whoami`, () => data({ name: state.userName, email: "ada@example.test", timezone: "UTC" })],
      [
        `GET ${API}/projects/resolve`,
        ({ query }) => data(state.projects.filter(({ remotes }) => remotes.includes(query.remote ?? ""))),
      ],
      [
        `GET ${API}/projects`,
        ({ query }) =>
          data(
            state.projects.filter(({ name }) => name.toLowerCase().includes((query.q ?? "").toLowerCase())),
          ),
      ],
      [`GET ${API}/projects/*/statuses`, () => data(STATUSES.map((name) => ({ name })))],
      [
        `POST ${API}/projects/*/issues`,
        (request, project) => {
          // Counts the tickets of all projects together: with none stored, the first in SHOP is
          // SHOP-7, and the next one is number 8 in whichever project.
          const key = `${project}-${state.tickets.size + 7}`;
          const ticket = { key, summary: field(request, "summary"), status: "To Do" };
          state.tickets.set(key, ticket);
          return data(view(ticket), 201);
        },
      ],
      [
        `GET ${API}/projects/*/issues`,
        ({ query }, project) =>
          data(
            [...state.tickets.values()]
              .filter(({ key, summary }) => key.startsWith(`${project}-`) && summary.includes(query.q ?? ""))
              .map(view),
          ),
      ],
      [`GET ${API}/issues/*`, (_, key = "") => ofTicket(key, (ticket) => data(view(ticket)))],
      [
        `POST ${API}/issues/*/comments`,
        (request, key = "") =>
          ofTicket(key, () => {
            state.comments.push({ key, body: field(request, "body") });
            return data({ id: state.comments.length }, 201);
          }),
      ],
      [
        `POST ${API}/issues/*/status`,
        (request, key = "") =>
          ofTicket(key, (ticket) => {
            const status = field(request, "status");
            // Checked before the change, so a refused ticket keeps its status, which the reply
            // names.
            if (state.closedStatuses.has(status)) {
              return refusal(409, "No such transition.", { current_status: ticket.status });
            }
            ticket.status = status;
            return data(view(ticket));
          }),
      ],
      [
        `POST ${API}/issues/*/activity`,
        (request, key = "") => {
          // Recorded without looking up the ticket, so reports for unknown keys are kept as well.
          state.activities.push({ key, state: field(request, "state") });
          return { status: 204 };
        },
      ],
      [`GET ${API}/tags`, () => data(state.tags)],
      [
        `POST ${API}/time-entries`,
        ({ body }) => {
          const entry: Record<string, unknown> = Object(body);
          const name = (other: Record<string, unknown>) => Object(other.source).entry_id;
          // An entry sent again with the same `source.entry_id` isn't stored twice. The reply then
          // describes the stored one: after 600 seconds, a repeat with 900 gets status 200, the
          // first id and 600. Entries without that id count as the same entry.
          const known = state.entries.find((other) => name(other) === name(entry));
          if (!known) state.entries.push(entry);
          const { duration_seconds: seconds } = known ?? entry;
          return data(
            { id: state.entries.indexOf(known ?? entry) + 1, time_spent: { seconds } },
            known ? 200 : 201,
          );
        },
      ],
      ["POST /mcp", ({ body }) => answerMcp(Object(body), state.tags)],
      ["* /mcp", () => ({ status: 405 })],
    ],
    ({ token, path }) => {
      // A client has no token yet when it asks for one, so those paths must pass without it.
      const isAllowed = state.tokens.has(token ?? "") || path.startsWith("/api/v1/auth/");
      return isAllowed ? null : refusal(401, "Unauthenticated.");
    },
  );
  // Adds the service's members to `state` itself. With a copy, a test that assigns a new
  // `userName` would not reach the handlers.
  return Object.assign(state, service);
}

/** Serves one MCP tool. Its result has more fields than the protocol defines. */
function answerMcp(message: { id?: unknown; method?: string; params?: unknown }, tags: unknown): CloudReply {
  const results: Record<string, unknown> = {
    initialize: {
      protocolVersion: "2025-06-18",
      capabilities: { tools: {} },
      serverInfo: { name: "Marrowby", version: "3" },
      instructions: "Ask before you log.",
    },
    "tools/list": {
      tools: [
        {
          name: "list_tags",
          inputSchema: { type: "object" },
          outputSchema: { type: "object", properties: { count: { type: "number" } }, required: ["count"] },
          owner: "time",
        },
      ],
    },
    "tools/call": {
      content: [{ type: "text", text: JSON.stringify(tags), mood: "calm" }],
      extra: message.params,
    },
  };
  // A JSON-RPC message without an id is a notification and gets no result. Id 0 is a request,
  // hence the comparison with undefined.
  if (message.id === undefined) return { status: 202 };
  return { json: { jsonrpc: "2.0", id: message.id, result: results[message.method ?? ""] ?? {} } };
}
