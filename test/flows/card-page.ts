/*
 * Opens a card's screen in the built page, with fixed answers in place of a real board.
 * `openServedCard` merges a test's own answers over the common ones, serves them, and returns the
 * page together with the site, through which a test can swap answers or read the calls later.
 */
import type { Page } from "playwright-core";
import { openPage, type PageOptions, type ProcedureAnswer, type ServedPage } from "../bench/index.js";
import { frameProjects, serveFrame } from "./frame-page.js";

export const servedCard = {
  ...{ id: "c1", title: "Homepage", prompt: "Draw it", columnId: "backlog", isolation: "worktree" },
  ...{
    baseRef: "main",
    effort: "high",
    createdAt: "2026-01-01T00:00:00Z",
    updatedAt: "2026-01-01T00:00:00Z",
  },
  ...{ repos: [], skills: [], preCommands: [], mcps: [], tags: [], notes: "", position: 0 },
};

/**
 * Differs from the first card in id and title only.
 */
const other = { ...servedCard, id: "c2", title: "Write the manual" };

/** The answers that a card's screen needs, as from a server on which nothing is set up. */
export const cardAnswers: Record<string, ProcedureAnswer> = {
  "board.getCards": () => [servedCard, other],
  "board.getColumns": () => [{ id: "backlog", title: "Backlog", position: 0 }],
  "board.getDependencies": () => [],
  "board.cardAssets": () => [],
  "board.listComments": () => [],
  "board.listShowcaseSlugs": () => [],
  "board.nextClientVersion": () => ({ version: 1 }),
  "brand.list": () => [],
  "focus.list": () => [],
  "marrowby.ticketSyncNotices": () => ({}),
  "project.get": () => ({ ...frameProjects[0], teamworkFlags: { assignees: false, timeLogging: false } }),
  "session.landedUpstream": () => ({}),
  "session.changes": () => ({ kind: "nowhere" }),
  "session.terminalBuffer": () => ({ data: "", offset: 0, run: "", alive: false }),
  "project.repoShape": () => ({ kind: "single", repos: [], branches: {}, defaults: {} }),
  "sow.cardScope": () => ({ links: [], flag: null, suggestion: null, itemTitles: {} }),
  "sow.boardScope": () => ({}),
  "trust.status": () => ({ state: "allowed" }),
  "teamwork.listProjectUsers": () => [],
  "teamwork.getTaskAssignees": () => null,
  "time.cardDestinations": () => null,
};

/** Serves the built page with two cards, and opens the first one. */
export async function openServedCard(
  changed: Record<string, ProcedureAnswer> = {},
  { fields = {}, ...options }: PageOptions & { fields?: object } = {},
): Promise<{ site: ServedPage; page: Page }> {
  // `changed` comes last, so a test can replace any answer, even `board.getCard`. `fields` go into
  // that answer alone, for both cards, and not into the list from `board.getCards`. They are
  // spread at each call, so a test that changes the object later changes the answer too.
  const site = await serveFrame({
    ...cardAnswers,
    "board.getCard": (input) => ({
      ...(Object(input).cardId === servedCard.id ? servedCard : other),
      ...fields,
    }),
    ...changed,
  });
  // A caller's viewport replaces this one as a whole.
  const page = await openPage(`${site.url}/?openCard=site/${servedCard.id}`, {
    viewport: { width: 1300, height: 900 },
    ...options,
  });
  // The level tells the open card's heading from the same title elsewhere on the page.
  await page.getByRole("heading", { name: servedCard.title, exact: true, level: 2 }).waitFor();
  return { site, page };
}
