/*
 * Tests how typed changes survive or are given up: when a dialog closes, while a save runs or is
 * refused, and when whole pages close and others load. Questions raised through the dialog queue
 * are mirrored into a variable, and tests answer them with `resolveDialog`, as a user's click
 * would. The last group replaces the browser's storage and `window` and imports the module afresh
 * for each simulated page. Pages then share nothing in memory, only the storage handed to them.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { type DialogRequest, resolveDialog, subscribeDialogs } from "../dialog-queue.js";
import { DraftKind, DraftScope } from "./drafts.js";

interface Fields {
  name: string;
  text: string;
}

let questions: readonly DialogRequest[] = [];
subscribeDialogs((queue) => {
  questions = queue;
});
// The queue lives as long as the test module, so a question that a failed test left open would
// otherwise show up in the next test.
afterEach(() => {
  for (const { id } of questions) resolveDialog(id, null);
});

/**
 * Kinds register for the whole page and are never removed, so each form needs a name of its own,
 * or it could pick up another test's entries.
 */
let kinds = 0;
/** Simulates a form on the page that shows this data. */
function open(stored: Fields = { name: "Shop", text: "" }) {
  kinds += 1;
  const kind = new DraftKind<Fields>(`test-${kinds}`);
  const entry = kind.entryOf("first");
  entry.follow(stored);
  return { kind, entry };
}

describe("leaving a dialog with drafts", () => {
  const openDialog = () => {
    const [scope, { kind, entry: first }] = [new DraftScope(), open()];
    const second = kind.entryOf("second");
    for (const entry of [first, second]) scope.add(entry);
    return { scope, first, second };
  };

  // No question is answered here. If one of the forms did cause a question, `confirmLeave` would
  // never settle and the test would time out.
  it("doesn't ask about forms that are untouched, saved or unused", async () => {
    const { scope, first, second } = openDialog();
    first.change({ name: "typed" });
    await first.save(async () => {});
    second.change({ name: "typed" });
    second.isUsed = () => false;
    expect(await scope.confirmLeave()).toBe(true);
  });

  // The number is how many questions are expected once the running save has ended. A save that
  // resolves to `false` leaves the changes unsaved, just as a rejected one does.
  it.each<[string, () => Promise<unknown>, number]>([
    ["nothing if the running save succeeds", async () => {}, 0],
    ["when that save is refused", () => Promise.reject(new Error("No")), 1],
    ["when that save left something out", async () => false, 1],
  ])("asks %s", async (_, answer, asked) => {
    const { scope, first } = openDialog();
    let answerNow = () => {};
    // Holds the save open until `answerNow` is called, so that leaving starts while the save is
    // still running.
    const gate = new Promise<void>((done) => {
      answerNow = done;
    });
    first.change({ name: "typed" });
    const saving = first.save(() => gate.then(answer)).catch(() => {});
    const leaving = scope.confirmLeave();
    // The first call is still waiting for the save, so a second attempt to close gets `false` at
    // once and adds no question of its own.
    expect(await scope.confirmLeave()).toBe(false);
    expect(questions).toHaveLength(0);
    answerNow();
    await saving;
    // The question comes some promise turns after the save has ended, hence the polling. If 0 are
    // expected, this passes immediately, and a question that came later would keep `leaving` from
    // settling below.
    await expect.poll(() => questions.length).toBe(asked);
    for (const { id } of questions) resolveDialog(id, true);
    expect(await leaving).toBe(true);
  });

  it.each([
    ["stays and keeps them", false, "typed"],
    ["leaves without them, and does not ask again", true, undefined],
  ])("asks once, then %s", async (_, answer, kept) => {
    const { scope, first } = openDialog();
    first.change({ name: "typed" });
    const leaving = scope.confirmLeave();
    // With no save running, `confirmLeave` gets as far as the question before it returns its
    // promise, so nothing has to be awaited first.
    expect(questions).toMatchObject([
      { opts: { title: "Unsaved changes", confirmLabel: "Discard and leave", cancelLabel: "Stay" } },
    ]);
    for (const { id } of questions) resolveDialog(id, answer);
    expect(await leaving).toBe(answer);
    expect(first.edits.typed.name).toBe(kept);
    if (answer) expect(await scope.confirmLeave()).toBe(true);
  });
});

it("names the section with unsaved changes, and opens it if the user stays and can't see it", async () => {
  const scope = new DraftScope();
  const { entry } = open();
  const section = { name: "Cards", open: vi.fn() };
  scope.add(entry);
  // The section counts as shown until `hide` is called. Its name must outlast that, because the
  // second question below still mentions "Cards".
  const hide = entry.show(section);
  entry.change({ name: "typed" });
  const stay = async () => {
    const leaving = scope.confirmLeave();
    expect(questions[0]?.message).toContain('What you changed in "Cards" is not saved yet.');
    for (const { id } of questions) resolveDialog(id, false);
    await leaving;
  };
  await stay();
  expect(section.open).not.toHaveBeenCalled();
  hide();
  await stay();
  expect(section.open).toHaveBeenCalledOnce();
});

describe("DraftEntry", () => {
  // The text "" equals what is stored, so only the name counts as typed. Its old value stays
  // "Shop" although "Bakery" arrives later, but typing "Bakery" ends the change, because the
  // comparison is with the newest stored value.
  it("keeps only the changed fields with their old values, until they are back at what is stored", () => {
    const { entry } = open();
    entry.change({ name: "Sho", text: "" });
    entry.follow({ name: "Bakery", text: "theirs" });
    entry.change({ name: "Shops" });
    expect(entry.edits).toMatchObject({ typed: { name: "Shops" }, began: { name: "Shop" } });
    entry.change({ name: "Bakery" });
    expect(entry.isUnsaved).toBe(false);
  });

  // Once the save succeeds, the sent "a" is the old value of the text, not the "" from before the
  // save.
  it("treats what is typed during a save as a change to what was sent", async () => {
    const { entry } = open();
    entry.change({ name: "sent", text: "a" });
    const saving = entry.save(async () => {});
    entry.change({ text: "ab" });
    await saving;
    expect(entry.edits).toMatchObject({ typed: { text: "ab" }, began: { text: "a" } });
  });

  it("keeps a text that was also changed elsewhere, and overwrites the other one only if the user insists", async () => {
    const { entry } = open();
    entry.change({ name: "mine", text: "mine" });
    // The refusal lists the fields that somebody else changed. `save` passes the same error on to
    // its caller, and the entry keeps the typed name and marks it as refused.
    const cause = { type: CHANGED_ELSEWHERE, fields: ["name"] };
    const refusal = Object.assign(new Error("No"), { data: { cause } });
    await expect(entry.save(() => Promise.reject(refusal))).rejects.toBe(refusal);
    expect(entry.edits).toMatchObject({
      typed: { name: "mine" },
      began: { name: "Shop" },
      refused: ["name"],
    });
    entry.follow({ name: "theirs", text: "" });
    // Insisting makes the other person's "theirs" the old value, in place of "Shop", and so
    // accepts that it gets overwritten.
    entry.insist("name");
    expect(entry.edits.began.name).toBe("theirs");
  });

  it("keeps what the user typed before a requested result arrived", () => {
    const { entry } = open();
    // Marks the moment of the request. The returned function fills in only fields that were not
    // typed in since, and returns their names.
    const answer = entry.awaitAnswer();
    entry.change({ text: "typed since" });
    expect(answer({ name: "Better", text: "better" })).toEqual(["name"]);
    expect(entry.edits.typed).toEqual({ name: "Better", text: "typed since" });
  });
});

describe("drafts of a closed page", () => {
  /** Behaves like the browser's storage, whose stored keys are the object's own keys. */
  class Shelf {
    [key: string]: unknown;
    getItem(key: string) {
      // Methods are inherited, not own keys, so a lookup can't find them and `Object.keys` lists
      // nothing but stored items.
      return Object.hasOwn(this, key) ? this[key] : null;
    }
    setItem(key: string, text: string) {
      this[key] = text;
    }
    removeItem(key: string) {
      delete this[key];
    }
  }
  let shared: Shelf;
  beforeEach(() => {
    shared = new Shelf();
    vi.stubGlobal("localStorage", shared);
  });
  afterEach(() => vi.unstubAllGlobals());

  /** Loads a page in a tab that has its own session storage. */
  const load = async (tab: Shelf) => {
    // The globals must be in place before the import, because listeners are registered while
    // modules load. Without the reset, the import would return the previous page's module with its
    // drafts.
    const page = new EventTarget();
    vi.stubGlobal("sessionStorage", tab);
    vi.stubGlobal("window", page);
    vi.resetModules();
    const { DraftKind: Kind } = await import("./drafts.js");
    const [kind, secret] = [new Kind<Fields>("open"), new Kind<Fields>("secret", { hasSecret: true })];
    const leave = () => {
      // Loading another page has replaced the global session storage, so a page puts its own tab's
      // back before it closes.
      vi.stubGlobal("sessionStorage", tab);
      page.dispatchEvent(new Event("pagehide"));
    };
    return { kind, secret, leave };
  };
  // This is more than a read: `entryOf` takes a waiting draft out of the storage, so the order of
  // calls matters.
  const textOf = ({ kind }: Awaited<ReturnType<typeof load>>, object = "shop/1") =>
    kind.entryOf(object).edits.typed.text;

  it("are restored after reloads, and are in no storage while a page is open", async () => {
    const tab = new Shelf();
    const first = await load(tab);
    for (const kind of [first.kind, first.secret]) kind.entryOf("shop/1").change({ text: "an hour's work" });
    first.leave();
    // This page never opens the form, so it leaves the text for the next page.
    (await load(tab)).leave();
    const last = await load(tab);
    expect([Object.keys(tab), Object.keys(shared)]).toEqual([[], []]);
    for (const kind of [last.kind, last.secret]) {
      expect(kind.findUnsaved()).toEqual({ object: "shop/1", typed: { text: "an hour's work" } });
    }
  });

  it("go from a closed tab to the first page that opens the form, unless they are secret", async () => {
    const closed = await load(new Shelf());
    for (const kind of [closed.kind, closed.secret]) kind.entryOf("shop/1").change({ text: "typed" });
    closed.leave();
    expect(JSON.stringify(shared)).not.toContain("secret/");
    const [one, other] = [await load(new Shelf()), await load(new Shelf())];
    // Asking for another object takes nothing. Then the second page takes the draft, so the first
    // one, which asks last, finds none.
    expect([textOf(one, "shop/2"), textOf(other), textOf(one)]).toEqual([undefined, "typed", undefined]);
    expect(other.secret.findUnsaved()).toBeNull();
    // Once one page has saved the text, it must not come back on any other.
    await other.kind.entryOf("shop/1").save(async () => {});
    for (const page of [one, other]) page.leave();
    expect(textOf(await load(new Shelf()))).toBeUndefined();
  });

  it("are all kept if two tabs close, and are gone once they are stored", async () => {
    const pages = [await load(new Shelf()), await load(new Shelf())];
    pages.map(({ kind }, at) => kind.entryOf("shop/1").change({ text: `text ${at}` }));
    for (const page of pages) page.leave();
    const next = await load(new Shelf());
    const entry = next.kind.entryOf("shop/1");
    const { text: one = "" } = entry.edits.typed;
    // Only an entry without typed text looks into the storage again, so the first draft has to go
    // before the second can be taken.
    entry.discard();
    const other = textOf(next) ?? "";
    // Sorted because either text may come first.
    expect([one, other].sort()).toEqual(["text 0", "text 1"]);
    // Stored data that equals the draft ends it, just as a save would.
    entry.follow({ name: "", text: other });
    expect(entry.isUnsaved).toBe(false);
    next.leave();
    expect(Object.keys(shared)).toEqual([]);
  });
});
