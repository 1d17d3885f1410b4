import { describe, expect, it } from "vitest";
import { cardsOfView, groupInbox, inboxViews, mergeInbox, searchInbox } from "./inbox-cards.js";

const local = (cardId: string, part: object = {}) => ({
  ...{ projectSlug: "site", projectName: "Site", cardId, cardTitle: `Card ${cardId}`, cardPrompt: "" },
  ...{ columnId: "backlog", assignee: null, assigneeSub: null, updatedAt: "2026-01-01", sessionState: null },
  ...{ teamworkTicketId: null, sessionMachineId: null, ...part },
});
const cloud = (id: string, part: object = {}) => ({
  ...{ projectSlug: "shop", projectName: "Shop", id, title: `Cloud ${id}`, prompt: "" },
  ...{ columnId: "review", updatedAt: "2026-01-02", joinedByMe: false, ...part },
});
const me = { teamworkId: 7, name: "", sub: null };

it("uses the version of a card that was changed last, and separates a team project from a local one of the same name", () => {
  const shared = { projectSlug: "site", joinedByMe: true };
  const cards = mergeInbox(
    [local("1", { sessionState: "running" }), local("2", { updatedAt: "2026-01-04" })],
    [
      cloud("1", { ...shared, updatedAt: "2026-01-03" }),
      cloud("2", shared),
      cloud("1", { projectSlug: "site" }),
    ],
  );
  expect(
    cards.map(({ cardTitle, joinedByMe, sessionState }) => [cardTitle, joinedByMe, sessionState]),
  ).toEqual([
    ["Card 2", true, null],
    ["Cloud 1", true, "running"],
    ["Cloud 1", false, null],
  ]);
  expect(groupInbox(cards, []).map(({ joinedByMe, cards }) => [joinedByMe, cards.length])).toEqual([
    [true, 2],
    [false, 1],
  ]);
});

it.each([
  [
    "a running card of the backlog",
    { columnId: "backlog", sessionState: "running" },
    ["all", "needs-pickup", "in-flight"],
  ],
  ["a done card", { columnId: "done", primaryAssigneeUserId: "7" }, []],
  ["a done card that runs", { columnId: "done", sessionState: "running" }, ["in-flight"]],
  ["mine", { columnId: "in_progress", primaryAssigneeUserId: "7" }, ["all", "mine", "in-flight"]],
])("lists %s in the right views", (_, part, views) => {
  const cards = mergeInbox([], [cloud("1", part)]);
  expect(inboxViews.filter(({ id }) => cardsOfView(cards, id, me).length > 0).map(({ id }) => id)).toEqual(
    views,
  );
});

describe("projects", () => {
  const cards = mergeInbox([local("1", { cardPrompt: "Draw a LOGO" })], [cloud("2")]);
  const project = (slug: string, joinedByMe = false) => ({ slug, name: slug, joinedByMe });

  it("are sorted by name, joined ones first, and listed even without a card", () => {
    const groups = groupInbox(cards, [project("zoo", true), project("art"), project("shop")]);
    expect(groups.map(({ slug, cards: own }) => [slug, own.length])).toEqual([
      ["site", 1],
      ["zoo", 0],
      ["art", 0],
      ["shop", 1],
    ]);
  });

  it.each([
    [" logo ", ["1"]],
    ["shop", ["2"]],
    ["cloud 2", ["2"]],
    [" ", ["2", "1"]],
  ])("are found by the search %j", (search, ids) => {
    expect(searchInbox(cards, search).map(({ cardId }) => cardId)).toEqual(ids);
  });
});
