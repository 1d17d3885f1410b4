/*
 * Imitates a time tracker's API on top of `openService`, with fixed answers for the user and the
 * projects. Posted time entries go into a shared `state`, from which the list route builds its
 * answer. The last argument compares the key in the request's header with the one in `state`, and
 * gives a 401 reply if they differ.
 */
import { openService, type Service } from "./service.js";

/** A time tracker with one user and one workspace. */
export interface ClockifyService extends Service {
  apiKey: string;
  entries: Record<string, unknown>[];
}

/** Set `PLENARA_CLOCKIFY_API_URL` to its address. */
export async function openClockify(): Promise<ClockifyService> {
  const state = { apiKey: "clock-key", entries: [] as Record<string, unknown>[] };
  const service = await openService(
    [
      ["GET /user", () => ({ json: { id: "u1", name: "Ada", activeWorkspace: "w1" } })],
      [
        "GET /workspaces/*/projects",
        () => ({ json: [{ id: "p1", name: "Shop", clientName: "Acme", archived: false }] }),
      ],
      [
        "GET /workspaces/*/user/*/time-entries",
        () => ({
          json: state.entries.map(({ description, start, end }, at) => ({
            id: `e${at + 1}`,
            description,
            timeInterval: { start, end },
          })),
        }),
      ],
      [
        "POST /workspaces/*/user/*/time-entries",
        ({ body }) => {
          // An entry's id is its place in the list: the first one gets `e1` here, and the list
          // route computes the same id from the index.
          state.entries.push(Object(body));
          return { status: 201, json: { id: `e${state.entries.length}` } };
        },
      ],
    ],
    ({ headers }) =>
      headers["x-api-key"] === state.apiKey ? null : { status: 401, json: { message: "Unknown key" } },
  );
  // Extends `state` itself instead of a copy, because the handlers read from it. A test that
  // replaces `entries` or `apiKey` on the result changes the next answer.
  return Object.assign(state, service);
}
