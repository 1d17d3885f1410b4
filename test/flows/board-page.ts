/*
 * Serves a project board from plain data and finds its parts on the page. `serveBoard` answers the
 * board's calls from the `BoardState` it gets and writes moves, new orders and dependencies back
 * to the same object, so a test can read the result there or change it behind the page's back.
 * `openBoard` then opens a project on the served address, and `columnOf`, `cardOf` and `titlesIn`
 * read what the board shows.
 */
import type { Page } from "playwright-core";
import { defaultColumns } from "../../common/records/columns.js";
import type { ListedCard } from "../../server/api/board/card-view.js";
import { openPage, type ProcedureAnswer, type ServedPage } from "../bench/index.js";
import { serveFrame } from "./frame-page.js";

/** The data of a served board. A test may change it, as another window would. */
export interface BoardState {
  cards: ListedCard[];
  dependencies: { from: string; to: string }[];
}

/** Returns a card as the server lists it, older than any change that a test makes. */
export function listedCard(id: string, columnId = "backlog", part: Partial<ListedCard> = {}): ListedCard {
  const time = new Date(2026, 0, 1).toISOString();
  const work = { isolation: "worktree", baseRef: "main", autoReview: true, tags: [] } as const;
  const texts = { title: `Card ${id}`, prompt: `Do ${id}.` };
  // `part` comes last, so a test can override any field, including the times and the column.
  return { id, columnId, ...texts, ...work, tags: [], createdAt: time, updatedAt: time, ...part };
}

/** Serves the built page with a board, and stores the user's changes in `state`. */
export function serveBoard(
  state: BoardState,
  changed: Record<string, ProcedureAnswer> = {},
): Promise<ServedPage> {
  return serveFrame({
    "board.getColumns": () => defaultColumns(),
    "board.getDependencies": () => state.dependencies,
    "board.getCards": (input) => {
      const [only, without] = [fieldOf(input, "columnId"), fieldOf(input, "excludeColumns")];
      // A missing limit becomes `NaN` and then `undefined`, and `slice` returns the whole list. A
      // limit of 0 has the same effect.
      const limit = Number(fieldOf(input, "limit")) || undefined;
      // A requested column wins over the exclusion. Any non-empty `excludeColumns` leaves out
      // "done", whatever columns it names.
      return state.cards
        .filter(({ columnId }) => (only ? columnId === only : !without || columnId !== "done"))
        .slice(0, limit);
    },
    "board.moveCard": (input) => {
      const change = { columnId: `${fieldOf(input, "toColumnId")}`, updatedAt: new Date().toISOString() };
      // The list and the moved card are replaced, not changed in place. An unknown id leaves the
      // cards as they were.
      state.cards = state.cards.map((card) =>
        card.id === fieldOf(input, "cardId") ? { ...card, ...change } : card,
      );
      return { ok: true };
    },
    "board.reorderCards": (input) => {
      const order = JSON.stringify(fieldOf(input, "cardIds"));
      // Cards are sorted by where their id stands in the JSON text. In `["b","a"]`, b is found at
      // 2 and a at 6, so b comes first. A card that isn't named gets -1 and goes before the named
      // ones.
      state.cards = state.cards.toSorted((a, b) => order.indexOf(a.id) - order.indexOf(b.id));
    },
    "board.addDependency": (input) => {
      const pair = { from: `${fieldOf(input, "fromCardId")}`, to: `${fieldOf(input, "toCardId")}` };
      state.dependencies = [...state.dependencies, pair];
    },
    "session.landedUpstream": () => ({}),
    "focus.list": () => [],
    "marrowby.ticketSyncNotices": () => ({}),
    "marrowby.projectLink": () => ({ connected: false }),
    "sow.boardScope": () => ({}),
    "trust.status": () => ({ state: "allowed" }),
    "teamwork.isConfigured": () => ({ configured: false, siteUrl: "" }),
    ...changed,
  });
}

export async function openBoard(url: string, project = "Site", beside?: Page): Promise<Page> {
  const page = await openPage(url, beside ? { beside } : { viewport: { width: 1500, height: 1000 } });
  await page.getByRole("navigation", { name: "Projects" }).getByText(project, { exact: true }).click();
  await page.getByRole("region", { name: "Board", exact: true }).waitFor();
  return page;
}

export const columnOf = (page: Page, name: string) => page.getByRole("region", { name, exact: true });
/** Finds a card by its title. Its accessible name continues with its state. */
export const cardOf = (page: Page, title: string) =>
  page.getByRole("group", { name: new RegExp(`^${title}(,|$)`) });

/** Returns the titles that a column shows, from top to bottom. */
export async function titlesIn(page: Page, column: string): Promise<string[]> {
  const names = await columnOf(page, column)
    .getByRole("group")
    .evaluateAll((cards) => cards.map((card) => card.getAttribute("aria-label") ?? ""));
  // The accessible name is the title, then a comma and the state, so "Card a, running" gives "Card
  // a". This works for titles without a comma.
  return names.map((name) => name.split(",")[0] ?? "");
}

function fieldOf(input: unknown, name: string): unknown {
  return typeof input === "object" && input !== null ? Reflect.get(input, name) : undefined;
}
