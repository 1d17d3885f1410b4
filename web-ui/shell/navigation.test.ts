import { describe, expect, it, onTestFinished, vi } from "vitest";
import {
  availableAppModes,
  normalizeAppMode,
  orgPageUrl,
  type PageFeature,
  pageIdOfMode,
} from "./app-modes.js";
import { type CardStatuses, statusOfItem } from "./cowork/cowork-cards.js";
import { coworkItemStatus } from "./cowork/cowork-status.js";
import { featureGateOf } from "./feature-gate.js";
import { isNewTaskShortcut, isSettingsShortcut } from "./shortcuts.js";
import {
  LAST_FOCUS_SESSION_KEY,
  onWindowEvent,
  openBoardCard,
  openFocusSession,
  studioDesignFromHash,
  studioDesignHash,
} from "./window-events.js";

describe("app modes", () => {
  it.each([
    ["focus", "focus"],
    ["page:brand", "page:brand"],
    ["page:", "dev"],
    ["Focus", "dev"],
    ["videde", "dev"],
    [null, "dev"],
  ])("reads a stored %j as %s", (stored, mode) => expect(normalizeAppMode(stored)).toBe(mode));

  it("recognizes the organization's pages", () => {
    expect(["page:brand" as const, "focus" as const].map(pageIdOfMode)).toEqual(["brand", null]);
  });

  it("offers the screens that the features allow, then the organization's pages", () => {
    const feature = (id: string, more: Partial<PageFeature> = {}): PageFeature => ({
      id,
      groupId: "page",
      enabled: true,
      label: id.toUpperCase(),
      ...more,
    });
    const modes = availableAppModes([
      feature("page-lab", { enabled: false }),
      feature("page-sites"),
      feature("brand"),
      feature("hr", { description: "People" }),
      feature("off", { enabled: false }),
      feature("other", { groupId: "rail" }),
    ]);
    expect(modes.map(({ mode }) => mode)).toEqual([
      "dev",
      "coworker",
      "focus",
      "studio",
      "sites",
      "page:brand",
      "page:hr",
    ]);
    expect(modes.slice(-2).map(({ title }) => title)).toEqual(["BRAND", "People"]);
    expect(availableAppModes(undefined)).toHaveLength(6);
  });
});

it.each([
  ["only a note", [null, "n&1", false], "https://pages.test/a%20b?note=n%261"],
  ["all", ["Design", "n", true], "https://pages.test/a%20b?department=Design&theme=light&note=n"],
] as const)("builds the address of an organization's page with %s", (_, [department, note, light], url) => {
  expect(orgPageUrl("https://pages.test", "a b", department, note, light)).toBe(url);
});

describe("the design in an address", () => {
  it.each([
    ["#/studio/a%20b", "a b"],
    ["#/studio/a/b", null],
    ["#/studio/", null],
    ["#/studio/a?b=1", null],
    ["#/studio/%E0%A4%A", null],
    ["", null],
  ])("%s", (hash, id) => expect(studioDesignFromHash(hash)).toBe(id));

  it("is the same after writing and reading it", () => {
    expect(studioDesignFromHash(studioDesignHash("a/b ?#ü"))).toBe("a/b ?#ü");
  });
});

describe("window events", () => {
  it("arrive before the sender returns, until the listener is removed", () => {
    const target = new EventTarget();
    const seen: unknown[] = [];
    const stop = onWindowEvent("voxbury:open-board-card", (detail) => seen.push(detail), target);
    openBoardCard("shop", "4f2a9", target);
    expect(seen).toEqual([{ slug: "shop", cardId: "4f2a9" }]);
    stop();
    openBoardCard("shop", "4f2a9", target);
    expect(seen).toHaveLength(1);
  });

  it("opens Focus with the given session, even if nothing can be stored", () => {
    onTestFinished(() => void vi.unstubAllGlobals());
    const target = new EventTarget();
    const stored: string[] = [];
    let opened = 0;
    onWindowEvent("voxbury:open-focus", () => (opened = stored.length), target);
    const storage = { setItem: (...item: string[]) => void stored.push(item.join("=")) };
    vi.stubGlobal("localStorage", storage);
    vi.stubGlobal("sessionStorage", storage);
    openFocusSession("s1", target);
    // Stored once for this window and once for new ones.
    expect([stored, opened]).toEqual([Array(2).fill(`${LAST_FOCUS_SESSION_KEY}=s1`), 2]);
    storage.setItem = () => {
      throw new Error("quota");
    };
    stored.push("another");
    openFocusSession("s2", target);
    expect(opened).toBe(3);
  });
});

describe("shortcuts", () => {
  const press = (key: string, more: object = {}) => ({
    key,
    ctrlKey: false,
    metaKey: false,
    altKey: false,
    shiftKey: false,
    repeat: false,
    defaultPrevented: false,
    target: null,
    ...more,
  });
  const element = (properties: object) => Object.assign(new EventTarget(), { tagName: "DIV" }, properties);
  const page = (hasDialog: boolean) => ({ querySelector: () => (hasDialog ? {} : null) });

  it.each([
    ["C", {}, false, true],
    ["c with Shift", { shiftKey: true }, false, true],
    ["c on a button", { target: element({ tagName: "BUTTON" }) }, false, true],
    ["c with Ctrl", { ctrlKey: true }, false, false],
    ["c held down", { repeat: true }, false, false],
    ["c that somebody took", { defaultPrevented: true }, false, false],
    ["c released", { type: "keyup" }, false, false],
    ["c in a field", { target: element({ tagName: "INPUT" }) }, false, false],
    ["c in an editor", { target: element({ isContentEditable: true }) }, false, false],
    ["c while a dialog is open", {}, true, false],
  ])("New task: %s", (name, more, hasDialog, isShortcut) => {
    expect(isNewTaskShortcut(press(name.charAt(0), more), page(hasDialog))).toBe(isShortcut);
  });

  it.each([
    ["Ctrl+Shift+S", { ctrlKey: true, shiftKey: true }, true],
    ["Cmd+Shift+S", { metaKey: true, shiftKey: true }, true],
    ["Ctrl+Alt+Shift+S", { ctrlKey: true, altKey: true, shiftKey: true }, false],
    ["Ctrl+S", { ctrlKey: true }, false],
  ])("Settings: %s", (_, more, isShortcut) => expect(isSettingsShortcut(press("S", more))).toBe(isShortcut));
});

it.each([
  ["a gate that is on", { on: true }, false, { on: true, loading: false }],
  [
    "one that is off",
    { on: false, reason: "No mail" },
    false,
    { on: false, loading: false, reason: "No mail" },
  ],
  ["one that nobody names", undefined, false, { on: false, loading: false }],
  ["an answer that is still to come", undefined, true, { on: false, loading: true }],
])("evaluates %s", (_, entry, isLoading, gate) => {
  expect(featureGateOf(entry && { email: entry }, isLoading, "email")).toEqual(gate);
});

describe("coworkItemStatus", () => {
  it("waits for the user after a run has ended, until they have seen it", () => {
    expect(coworkItemStatus({ status: "done", isUnseen: true })).toBe("needs-you");
  });
  it.each([
    ["failed", { columnId: "done" }, "failed"],
    ["handed-off", { columnId: "done" }, "done"],
    ["handed-off", { columnId: "done", sessionState: "running", isResumed: true }, "running"],
    ["handed-off", { columnId: "in-progress", sessionState: "paused" }, "stalled"],
    ["handed-off", { columnId: "in-progress", sessionState: "completed" }, "needs-you"],
    ["handed-off", { columnId: "review", sessionState: "running" }, "needs-you"],
    ["handed-off", { columnId: "in-progress" }, "running"],
    ["done", { columnId: "backlog" }, "needs-you"],
    ["handed-off", null, "running"],
    ["ready", null, "needs-you"],
    ["anything", null, "done"],
  ])("%s with the card %j", (status, card, result) => {
    expect(coworkItemStatus({ status }, card)).toBe(result);
  });
  it("reports a refused start until somebody starts or closes the card", () => {
    const item = { status: "failed", links: { boardProjectSlug: "shop", boardCardId: "a" } };
    const statusWith = (card: CardStatuses[string]) => statusOfItem(item, { a: card });
    expect(statusWith({ columnId: "backlog" })).toBe("failed");
    expect(statusWith({ columnId: "in-progress", sessionState: "running" })).toBe("running");
    expect(statusWith({ columnId: "done" })).toBe("done");
  });
  it("lets a proposal wait for the user who is typing it", () => {
    expect(statusOfItem({ status: "working", links: { intakeKey: "a" } }, {})).toBe("needs-you");
    expect(statusOfItem({ status: "working" }, {})).toBe("running");
  });
  it.each([
    ["backlog", "running"],
    ["review", "running"],
    ["done", "done"],
  ])("doesn't wait for the user who asked the developers, while their card is in %s", (columnId, result) => {
    expect(coworkItemStatus({ type: "dev", status: "handed-off" }, { columnId })).toBe(result);
  });
});
