import { describe, expect, it } from "vitest";
import { addressOf, readAddress } from "./address.js";
import { applyServerLists } from "./apply-server-lists.js";
import {
  awaitProject,
  type Navigation,
  openArea,
  openCard,
  requestCard,
  requestNewCard,
  selectProject,
  selectTerminal,
  showBranch,
  switchMode,
  toggleSubView,
} from "./navigation.js";
import { initialNavigation } from "./stored-navigation.js";

const projects = [
  { id: "id-site", slug: "site", name: "Site" },
  { id: "id-shop", slug: "shop-2", name: "The Shop!" },
];
const start = initialNavigation({ search: "", hash: "" });
const at = (part: Partial<Navigation>): Navigation => ({ ...start, ...part });
const known = { projects, features: undefined };

describe("selecting a project in the sidebar", () => {
  it.each([
    ["opens the card that works there if a card was open", "card-1", "working", "working"],
    ["opens none when none works", "card-1", null, null],
    ["opens none when none was open", null, "working", null],
  ])("%s", (_, card, working, expected) => {
    const navigation = at({ project: "id-site", card, subView: "git", activeTerminal: "card-1" });
    expect(selectProject(navigation, "id-shop", working)).toMatchObject({
      project: "id-shop",
      card: expected,
      subView: "board",
      activeTerminal: null,
    });
  });

  it("changes nothing if the project is already active", () => {
    const navigation = at({ project: "id-site", card: "card-1", subView: "git" });
    expect(selectProject(navigation, "id-site", "working")).toBe(navigation);
  });
});

describe("requests that wait for the project list", () => {
  const link = { slug: "the-shop", cardId: "7", search: false };

  it("opens a linked card by its project's id, slug or name, once the list is loaded", () => {
    const asked = at({ cardRequest: link });
    expect(applyServerLists(asked, { projects: undefined, features: undefined })).toBe(asked);
    for (const slug of ["id-shop", "shop-2", "the-shop"]) {
      const shown = applyServerLists(at({ cardRequest: { ...link, slug } }), known);
      expect(shown).toMatchObject({ project: "id-shop", card: "7", cardRequest: null });
    }
  });

  it("searches the board for the card if the request says so", () => {
    const asked = requestCard(at({ mode: "focus", card: "1" }), { ...link, search: true });
    const search = { slug: "id-shop", query: "7", n: 5 };
    expect(applyServerLists(asked, known, 5)).toMatchObject({
      mode: "dev",
      project: "id-shop",
      card: null,
      search,
    });
  });

  it("replaces a project's name by its id, and passes the new card to that project's board", () => {
    const asked = requestNewCard(at({ card: "1", subView: "git" }), {
      slug: "site",
      initialValues: {},
      n: 1,
    });
    const shown = applyServerLists(asked, known);
    expect(shown).toMatchObject({ project: "id-site", card: null, subView: "board" });
    expect(shown.newCard?.slug).toBe("id-site");
    expect(applyServerLists(openCard(start, "nowhere", "1"), known).project).toBe("nowhere");
  });

  it("switches to an added project once it is in the list, unless the user has moved on", () => {
    const added = awaitProject(at({ project: "id-site", isWizardOpen: true }), "id-new", true);
    expect(applyServerLists(added, known)).toBe(added);
    const withNew = { ...known, projects: [...projects, { id: "id-new", slug: "new", name: "New" }] };
    expect(applyServerLists(added, withNew)).toMatchObject({
      project: "id-new",
      subView: "scope",
      awaited: null,
    });
    const gone = applyServerLists(selectProject(added, "id-shop", null), withNew);
    expect(gone).toMatchObject({ project: "id-shop", subView: "board", awaited: null });
  });
});

describe("a mode that the organization has switched off", () => {
  const off = (...ids: string[]) => ids.map((id) => ({ id, groupId: "page", enabled: false, label: id }));

  it.each([
    ["gives way to the first that is left", "coworker", "tasks", off("page-cowork"), "dev"],
    ["also when it is the board", "dev", "tasks", off("page-voxbury", "page-cowork"), "focus"],
    ["but not while an area shows", "dev", "suggestions", off("page-voxbury"), "dev"],
    ["and stays while nothing is known", "coworker", "tasks", undefined, "coworker"],
  ] as const)("%s", (_, mode, area, features, expected) => {
    const navigation = applyServerLists(at({ mode, area }), { projects, features });
    expect(navigation.mode).toBe(expected);
    expect(applyServerLists(navigation, { projects, features })).toBe(navigation);
  });

  it("stays open until the user leaves it, and closes the settings then", () => {
    const navigation = applyServerLists(at({ mode: "focus" }), { projects, features: off() });
    const open = { ...navigation, isModeSettingsOpen: true };
    expect(applyServerLists(open, { projects, features: off("page-focus") })).toBe(open);
    expect(switchMode(open, "dev")).toMatchObject({ mode: "dev", isModeSettingsOpen: false });
  });
});

it("toggles between the board and one other view", () => {
  expect(toggleSubView(at({ subView: "scope" }), "git").subView).toBe("board");
  const scope = toggleSubView(at({ scopeTab: "out-of-scope" }), "scope");
  expect(scope).toMatchObject({ subView: "scope", scopeTab: null });
  expect(toggleSubView(at({ card: "1" }), "git")).toMatchObject({ card: null, subView: "git" });
  expect(toggleSubView(at({ mode: "lab", card: "1" }), "git").card).toBe("1");
});

it("shows a card's branch in the Git screen, and the current branch the next time", () => {
  const shown = showBranch(at({ project: "id-site", card: "1" }), "plenara/1");
  expect(shown).toMatchObject({ card: null, subView: "git", gitBranch: "plenara/1" });
  const again = toggleSubView({ ...shown, subView: "board" }, "git");
  expect(again).toMatchObject({ subView: "git", gitBranch: null });
});

it("leaves the project when an area opens, and never collapses an open terminal", () => {
  const navigation = at({ mode: "lab", project: "id-site", card: "1", isTerminalOpen: true });
  expect(openArea(navigation, "inbox")).toMatchObject({
    mode: "dev",
    project: null,
    card: null,
    area: "inbox",
  });
  expect(selectTerminal(navigation, "2", false)).toMatchObject({ activeTerminal: "2", isTerminalOpen: true });
  expect(selectTerminal(start, "2", true).isTerminalOpen).toBe(true);
});

it("keeps the area when a card opens, except for the inbox, which hides the sidebar", () => {
  expect(openCard(openArea(start, "inbox"), "id-site", "1").area).toBe("tasks");
  expect(openCard(openArea(start, "emails"), "id-site", "1").area).toBe("emails");
});

describe("the address", () => {
  it.each([
    ["?openCard=site/7&x=1", { slug: "site", cardId: "7", search: false }, "/?x=1"],
    ["?openCard=site", null, "/"],
    ["?x=a%20b", null, "/?x=a%20b"],
  ])("loses its card link once it was read: %s", (search, cardRequest, rest) => {
    expect(readAddress({ search, hash: "" }).cardRequest).toEqual(cardRequest);
    expect(addressOf({ mode: "dev", design: "d" }, { pathname: "/", search })).toBe(rest);
  });

  it("contains the design while the studio shows it", () => {
    const navigation = initialNavigation({ search: "", hash: "#/studio/a%20b" });
    expect(navigation).toMatchObject({ mode: "studio", design: "a b" });
    expect(addressOf(navigation, { pathname: "/", search: "?x" })).toBe("/?x#/studio/a%20b");
  });
});
