/*
 * Checks the logic between the studio page and its editor without a browser or a server. Plain
 * objects stand in for windows, message events, comments and deploys, and the follower's time
 * limit runs on fake timers. Most cases are tables in which a row changes one detail of a valid
 * value, so a failing row points at the rule that broke. The follower's tests instead replay a
 * sequence of calls, where the order matters.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { deployAction, deployStatus, isInFlight, type StudioDeploy } from "./deploy-status.js";
import { DesignFollower } from "./design-follower.js";
import { editorMessage, exportOf, studioBrand, studioTheme } from "./protocol.js";
import { pagePath, positionOf, reviewThreads } from "./review-threads.js";

describe("editorMessage", () => {
  // The sender is compared by identity, so the `{}` of the "another window" row is refused
  // although it looks the same.
  const frame = {};
  const ready = { origin: "http://s", source: frame, data: { v: 1, type: "editor:ready" } };
  // Each refused row differs from `ready` in one field. The other origin starts with the right
  // one, so comparing only the beginnings would let it through.
  it.each([
    ["the editor's own", ready, true],
    ["another version", { ...ready, data: { v: 2, type: "editor:ready" } }, false],
    ["a type of the host", { ...ready, data: { v: 1, type: "host:theme" } }, false],
    ["another origin", { ...ready, origin: "http://s.example" }, false],
    ["another window", { ...ready, source: {} }, false],
    ["no object", { ...ready, data: "editor:ready" }, false],
  ])("accepts or refuses %s: %#", (_, event, isTaken) => {
    expect(editorMessage(event, "http://s", frame) !== null).toBe(isTaken);
  });

  // Here `source` and the frame are both null and therefore equal. Only the separate check for a
  // missing frame refuses the message.
  it("accepts nothing before there is a frame", () => {
    expect(editorMessage({ ...ready, source: null }, "http://s", null)).toBeNull();
  });
});

it("names an export after its folder", () => {
  const message = { type: "editor:exportDone" as const, designId: "a", dir: "/x/a-1", regions: 2 };
  expect(exportOf(message)).toEqual({ designId: "a", dir: "/x/a-1", name: "a-1", regions: 2 });
  expect(exportOf({ ...message, dir: 7 })).toBeNull();
});

it("sends the page's look and the organization's colours to the editor", () => {
  // The spaces around `#fff` must be trimmed. All other tokens read as empty and are left out, so
  // the editor gets no blank values.
  const values = new Map([
    ["--color-bg", " #fff "],
    ["--ui-scale", "1.25"],
  ]);
  const look = studioTheme(true, (name) => values.get(name) ?? "");
  expect(look).toEqual({ mode: "light", tokens: { "--color-bg": "#fff" }, uiScale: 1.25 });
  // Without a scale, `parseFloat` gives NaN, which falls back to 1.
  expect(studioTheme(false, () => "").uiScale).toBe(1);
  // Both spellings of the keys are read. The short `#abc` is dropped because a colour needs six
  // digits, and `toEqual` ignores the undefined `secondary` that remains.
  expect(studioBrand({ primaryColor: "#AABBCC", secondary_color: "#abc" })).toEqual({ primary: "#aabbcc" });
  expect(studioBrand({ primaryColor: "red" })).toBeNull();
  expect(studioBrand(undefined)).toBeNull();
});

describe("DesignFollower", () => {
  const open = vi.fn();
  const onShown = vi.fn();
  let follower: DesignFollower;
  // The fake timers must be in place before a request sets its time limit. The two mocks are
  // shared by the tests, so their calls are cleared each time.
  beforeEach(() => {
    vi.useFakeTimers();
    vi.clearAllMocks();
    follower = new DesignFollower({ open, onShown });
  });
  // Closing comes first, so that a pending limit is cleared by the same fake timers that created
  // it.
  afterEach(() => {
    follower.close();
    vi.useRealTimers();
  });
  const shown = () => onShown.mock.calls.flat();

  // While "a" is pending, the second "old" is held back, so `onShown` gets "old" only once.
  // Requests for "a" and "b" do nothing when the editor already shows them, which leaves a single
  // `open`. After `restart` nothing counts as shown, so "b" is opened again.
  it("waits for the requested design, and doesn't request one that is already shown", () => {
    follower.editorShows("old");
    follower.request("a");
    follower.editorShows("old");
    follower.editorShows("a");
    follower.request("a");
    follower.editorShows("b");
    follower.request("b");
    expect([shown(), open.mock.calls.flat()]).toEqual([["old", "a", "b"], ["a"]]);
    follower.restart();
    follower.request("b");
    expect(open).toHaveBeenLastCalledWith("b");
  });

  // The limit is 10 seconds, so nothing happens after 9. One second later the held-back "old" is
  // reported a second time, because the request had cleared what was shown and the page has to
  // return to it.
  it("follows the editor again if a design doesn't open", () => {
    follower.editorShows("old");
    follower.request("missing");
    follower.editorShows("old");
    vi.advanceTimersByTime(9_000);
    expect(shown()).toEqual(["old"]);
    vi.advanceTimersByTime(1_000);
    expect(shown()).toEqual(["old", "old"]);
    follower.editorShows("b");
    expect(shown()).toEqual(["old", "old", "b"]);
  });
});

describe("the comments of clients", () => {
  // The path `/acme/v2` is cut from pages below this address. A page elsewhere, such as `/shop`,
  // keeps its whole path.
  const base = "https://designs.example/acme/v2/";
  it.each([
    [undefined, "/"],
    ["no address", "/"],
    [base, "/"],
    [`${base}about/index.html?x`, "/about/"],
    [`${base}about.html`, "/about.html"],
    ["https://acme.example/shop", "/shop"],
  ])("%s is the page %s", (url, path) => {
    expect(pagePath(url, base)).toBe(path);
  });

  it.each([
    [" main > h1 /* @ 12.5 , -3 */ ", { selector: "main > h1", anchor: { x: 12.5, y: -3 } }],
    ["/*@1,2*/", { selector: null, anchor: { x: 1, y: 2 } }],
    ["h1 /* @1 */", { selector: "h1 /* @1 */", anchor: null }],
    [undefined, { selector: null, anchor: null }],
  ])("reads the position %j", (text, position) => {
    expect(positionOf(text)).toEqual(position);
  });

  it("are grouped into threads, oldest first", () => {
    const comment = (id: string, created_at: string, thread_root_id: string | null = null) => ({
      id,
      thread_root_id,
      created_at,
      project_slug: "",
      client_slug: "",
      design_card_id: "",
      version: 1,
      status: "active" as const,
      author_kind: "client" as const,
      author_name: "Kim",
      body: id,
    });
    // Roots and replies are both given out of order, so the test fails if either is left unsorted.
    const comments = [comment("r2", "4", "a"), comment("b", "2"), comment("r1", "3", "a"), comment("a", "1")];
    const threads = reviewThreads(comments, null);
    expect(threads.map(({ id, replies }) => [id, replies.map((reply) => reply.id)])).toEqual([
      ["a", ["r1", "r2"]],
      ["b", []],
    ]);
  });
});

describe("the status of a deploy", () => {
  const running: StudioDeploy = {
    cardId: "c",
    boardSlug: "wp",
    wpSiteId: "1",
    siteUrl: "https://acme.example/",
    mode: "deploy",
    publishUrl: "",
    exportDir: "",
    startedAt: "",
    state: "running",
    mayChange: true,
    mayCheckAgain: false,
  };
  // The index page is second on purpose: the link must lead to `home`, not to the first page in
  // the list.
  const page = (source: string, slug: string) => ({ source, slug, id: 1 });
  const record = {
    siteUrl: "x",
    rirorazProfile: "x",
    designId: "x",
    publishUrl: "x",
    pages: [page("about.html", "about"), page("index.html", "home")],
    snippets: [],
    assets: {},
  };
  // A finished deploy without a check still counts as in flight, so its status is "Checking…"
  // rather than "Live".
  const done: StudioDeploy = { ...running, state: "done", record };
  const checked = (state: "pass" | "fail" | "skipped", findings: string[] = []) => ({
    check: { state, findings, pages: [], checkedAt: "" },
  });
  const link = "https://acme.example/home/";

  // The last value of a row is the expected result of `isInFlight`. Of three findings, the text
  // quotes the first and counts the other two, while `findings` holds all three.
  it.each<[StudioDeploy, ReturnType<typeof deployStatus>, boolean]>([
    [running, { tone: "busy", text: "Deploying to acme.example…" }, true],
    [{ ...running, mode: "update" }, { tone: "busy", text: "Updating acme.example…" }, true],
    [done, { tone: "busy", text: "Checking the live page on acme.example…" }, true],
    [{ ...running, state: "failed" }, { tone: "bad", text: "The deploy to acme.example failed." }, false],
    [{ ...done, ...checked("pass") }, { tone: "ok", text: "Live on acme.example, checks pass", link }, false],
    [
      { ...done, ...checked("skipped") },
      { tone: "ok", text: "Live on acme.example (not checked: no browser)", link },
      false,
    ],
    [
      { ...done, mode: "update", ...checked("fail", ["No title.", "b", "c"]) },
      {
        tone: "bad",
        text: "Updated on acme.example, but it needs attention: No title. (and 2 more)",
        findings: "No title.\nb\nc",
        link,
      },
      false,
    ],
  ])("%# is correct for %j", (deploy, status, isPolled) => {
    expect([deployStatus(deploy), isInFlight(deploy)]).toEqual([status, isPolled]);
  });

  it("updates a site that already has the design", () => {
    expect(deployStatus(undefined)).toBeNull();
    const site = { wpSiteId: "1", siteUrl: "https://acme.example" };
    // A deploy to the same site isn't enough for "update": `running` has no record yet. Adding
    // `done`, which has one, changes the answer.
    expect(deployAction([running], site)).toBe("deploy");
    expect(deployAction([running, done], site)).toBe("update");
    // The site has moved there from its test address.
    expect(deployAction([done], { ...site, siteUrl: "https://bolt.example" })).toBe("update");
    // The site was removed from the settings and added again.
    expect(deployAction([done], { wpSiteId: "2", siteUrl: "https://www.acme.example" })).toBe("update");
    expect(deployAction([done], { wpSiteId: "2", siteUrl: "" })).toBe("deploy");
    // Agencies show several clients' sites on one host.
    for (const siteUrl of ["https://acme.example/bolt", "https://acme.example:8443"])
      expect(deployAction([done], { wpSiteId: "2", siteUrl })).toBe("deploy");
  });
});
