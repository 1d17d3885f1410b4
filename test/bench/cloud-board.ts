/*
 * Imitates the cloud's API for projects and boards, with a map of projects as its only storage. A
 * request for a board passes through `inProject`, which finds the project, and then through
 * helpers that add, change or remove rows in place. Bodies go through `rowOf` first, so rows are
 * stored in the cloud's format whichever way the client spells the names. Tests that hold the map
 * or a project see the changes at once.
 */
import { defaultColumns } from "../../common/records/columns.js";
import type { CloudHandler, CloudReply, Route } from "./cloud-http.js";

/** A row in the cloud's format: names in snake case, lists and objects as JSON text. */
export type CloudRow = Record<string, unknown>;

export interface CloudProject {
  slug: string;
  name: string;
  repo_url: string | null;
  columns: CloudRow[];
  cards: CloudRow[];
  dependencies: CloudRow[];
}

/**
 * `more` comes last, so it can replace the default columns as well as the name.
 */
export function newCloudProject(slug: string, more: Partial<CloudProject> = {}): CloudProject {
  // Converts the default columns to the row format: `locked` becomes 0 or 1, and `gateType`
  // becomes `gate_type`.
  const columns = defaultColumns().map(({ locked, gateType, ...column }) => ({
    ...column,
    locked: Number(locked),
    gate_type: gateType,
  }));
  return { slug, name: slug, repo_url: null, columns, cards: [], dependencies: [], ...more };
}

const done: CloudReply = { json: { success: true } };
const missing = (what: string): CloudReply => ({ status: 404, json: { error: `${what} not found` } });

/** Returns the routes for projects and their boards. */
export function boardRoutes(projects: Map<string, CloudProject>): [Route, CloudHandler][] {
  // Takes the slug off the path's parts and answers 404 for an unknown project, so `work` gets an
  // existing project and only the remaining parts. For `/api/projects/shop/columns/c1`, it gets
  // the project `shop` and `c1`.
  const inProject =
    (work: (project: CloudProject, request: Parameters<CloudHandler>[0], ...parts: string[]) => CloudReply) =>
    (request: Parameters<CloudHandler>[0], slug = "", ...parts: string[]) => {
      const project = projects.get(slug);
      return project ? work(project, request, ...parts) : missing("Project");
    };

  return [
    [
      "GET /api/projects",
      () => ({ json: [...projects.values()].map(({ slug, name, repo_url }) => ({ slug, name, repo_url })) }),
    ],
    [
      "POST /api/projects",
      ({ body }) => {
        const { slug, name, repo_url } = rowOf(body);
        const key = String(slug);
        // Must come before `set`, which would replace the existing project and its cards with an
        // empty board.
        if (projects.has(key)) return { status: 409, json: { error: "Project already exists" } };
        projects.set(
          key,
          newCloudProject(key, { name: String(name ?? slug), repo_url: repo_url ? String(repo_url) : null }),
        );
        return { status: 201, json: { slug: key } };
      },
    ],
    ["DELETE /api/projects/*", (_, slug = "") => (projects.delete(slug) ? done : missing("Project"))],
    [
      "PUT /api/projects/*/repo",
      inProject((project, { body }) => {
        // An empty or absent address is stored as null, which unlinks the repository.
        project.repo_url = String(rowOf(body).repo_url ?? "") || null;
        return done;
      }),
    ],
    ["GET /api/projects/*/columns", inProject(({ columns }) => ({ json: columns }))],
    ["POST /api/projects/*/columns", inProject(({ columns }, { body }) => add(columns, rowOf(body)))],
    [
      "PUT /api/projects/*/columns/*",
      inProject(({ columns }, { body }, id) => change(columns, id, body, "Column")),
    ],
    [
      "DELETE /api/projects/*/columns/*",
      inProject(({ columns }, _, id) => remove(columns, { id }, "Column")),
    ],
    ["GET /api/projects/*/cards", inProject(({ cards }, { query }) => ({ json: chosenCards(cards, query) }))],
    [
      "GET /api/projects/*/cards/*",
      inProject(({ cards }, _, id) => {
        const card = cards.find((row) => row.id === id);
        return card ? { json: card } : missing("Card");
      }),
    ],
    [
      "POST /api/projects/*/cards",
      inProject(({ cards }, { body }) => {
        const now = new Date().toISOString();
        // The body comes last, so a position or time that the client sends wins. In a project with
        // three cards, a new card without a position gets 3.
        return add(cards, { position: cards.length, created_at: now, updated_at: now, ...rowOf(body) });
      }),
    ],
    ["PUT /api/projects/*/cards/*", inProject(({ cards }, { body }, id) => changeCard(cards, id, body))],
    ["DELETE /api/projects/*/cards/*", inProject(({ cards }, _, id) => remove(cards, { id }, "Card"))],
    ["GET /api/projects/*/dependencies", inProject(({ dependencies }) => ({ json: dependencies }))],
    [
      "POST /api/projects/*/dependencies",
      inProject(({ dependencies }, { body }) => {
        // Dependencies have no id. They are identified by their two cards, which is also how the
        // delete route finds them.
        const { from, to } = rowOf(body);
        return add(dependencies, { from_card_id: from, to_card_id: to });
      }),
    ],
    [
      "DELETE /api/projects/*/dependencies/*/*",
      inProject(({ dependencies }, _, from, to) =>
        remove(dependencies, { from_card_id: from, to_card_id: to }, "Dependency"),
      ),
    ],
  ];
}

function chosenCards(cards: CloudRow[], query: Record<string, string>): CloudRow[] {
  // Without `excludeColumns` the set is empty, and no card is excluded.
  const excluded = new Set(query.excludeColumns?.split(","));
  // `filter` returns a new array, so sorting leaves the project's own cards in their stored order.
  // The limit comes after the sort: with positions 3, 1 and 2 and a limit of 2, the answer has the
  // cards at 1 and 2.
  return cards
    .filter((row) => query.columnId === undefined || row.column_id === query.columnId)
    .filter((row) => !excluded.has(String(row.column_id)))
    .sort((a, b) => Number(a.position ?? 0) - Number(b.position ?? 0))
    .slice(0, query.limit ? Number(query.limit) : undefined);
}

function add(rows: CloudRow[], row: CloudRow): CloudReply {
  // Only rows with an id are compared, so a row without one is added without this check.
  if (row.id !== undefined && rows.some(({ id }) => id === row.id)) {
    return { status: 409, json: { error: "Already exists" } };
  }
  rows.push(row);
  return { status: 201, json: row.id === undefined ? { success: true } : { id: row.id } };
}

function change(rows: CloudRow[], id: string | undefined, body: unknown, what: string): CloudReply {
  const row = rows.find((one) => one.id === id);
  if (!row) return missing(what);
  // Fields that aren't in the body keep their values. The time comes last, so the client can't set
  // `updated_at` here.
  Object.assign(row, rowOf(body), { updated_at: new Date().toISOString() });
  return done;
}

/** Like the real cloud, adds up the time that a card spends in "In Progress". */
function changeCard(rows: CloudRow[], id: string | undefined, body: unknown): CloudReply {
  // Has to be a copy, because `change` writes to the stored row. Without it, the old and the new
  // column would be equal below, and no move would be noticed. For an unknown id it is an empty
  // object.
  const before = { ...rows.find((one) => one.id === id) };
  const answer = change(rows, id, body, "Card");
  const card = rows.find((one) => one.id === id);
  if (!card || card.column_id === before.column_id) return answer;
  // Zero means that no start was recorded, and then no time is added.
  const since = Number(before.in_progress_since ?? 0);
  if (before.column_id === "in-progress" && since) {
    // Adds the stay that just ended: with a total of 2,000 ms and a start 4,000 ms ago, the new
    // total is 6,000 ms. Clearing the start prevents the same stay from counting twice.
    Object.assign(card, {
      total_time_ms: Number(card.total_time_ms ?? 0) + Date.now() - since,
      in_progress_since: null,
    });
  }
  // Only reached if the column changed, so editing a card that stays in this column doesn't
  // restart its clock.
  if (card.column_id === "in-progress") card.in_progress_since = Date.now();
  return answer;
}

function remove(rows: CloudRow[], wanted: CloudRow, what: string): CloudReply {
  // A row matches if it has all the wanted values, such as one id or both ends of a dependency.
  // Only the first match is removed.
  const at = rows.findIndex((row) => Object.entries(wanted).every(([name, value]) => row[name] === value));
  if (at < 0) return missing(what);
  rows.splice(at, 1);
  return done;
}

/**
 * Turns a request body into a row: `columnId` becomes `column_id`, and a list such as `["a"]`
 * becomes the text `["a"]`. Null stays null, so a client can clear a field. A body that isn't an
 * object gives an empty row.
 */
function rowOf(body: unknown): CloudRow {
  if (typeof body !== "object" || body === null) return {};
  return Object.fromEntries(
    Object.entries(body).map(([name, value]) => [
      name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
      typeof value === "object" && value !== null ? JSON.stringify(value) : value,
    ]),
  );
}
