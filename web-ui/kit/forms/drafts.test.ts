import { afterEach, describe, expect, it, vi } from "vitest";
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
afterEach(() => {
  for (const { id } of questions) resolveDialog(id, null);
});

let kinds = 0;
/** A form on the page, which shows this. */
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

  it("asks nothing about forms that are untouched, saved or switched off", async () => {
    const { scope, first, second } = openDialog();
    first.change({ name: "typed" });
    await first.save(async () => {});
    second.change({ name: "typed" });
    second.isUsed = () => false;
    expect(await scope.confirmLeave()).toBe(true);
  });

  it.each<[string, () => Promise<unknown>, number]>([
    ["nothing when the save under way is through", async () => {}, 0],
    ["when that save is refused", () => Promise.reject(new Error("No")), 1],
    ["when that save left something out", async () => false, 1],
  ])("asks %s", async (_, answer, asked) => {
    const { scope, first } = openDialog();
    let answerNow = () => {};
    const gate = new Promise<void>((done) => {
      answerNow = done;
    });
    first.change({ name: "typed" });
    const saving = first.save(() => gate.then(answer)).catch(() => {});
    const leaving = scope.confirmLeave();
    expect(await scope.confirmLeave()).toBe(false);
    expect(questions).toHaveLength(0);
    answerNow();
    await saving;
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
    expect(questions).toMatchObject([
      { opts: { title: "Unsaved changes", confirmLabel: "Discard and leave", cancelLabel: "Stay" } },
    ]);
    for (const { id } of questions) resolveDialog(id, answer);
    expect(await leaving).toBe(answer);
    expect(first.edits.typed.name).toBe(kept);
    if (answer) expect(await scope.confirmLeave()).toBe(true);
  });
});

it("names the place of what is unsaved, and leads whoever stays there unless they see it", async () => {
  const scope = new DraftScope();
  const { entry } = open();
  const place = { name: "Cards", open: vi.fn() };
  scope.add(entry);
  const hide = entry.show(place);
  entry.change({ name: "typed" });
  const stay = async () => {
    const leaving = scope.confirmLeave();
    expect(questions[0]?.message).toContain('What you changed in "Cards" is not saved yet.');
    for (const { id } of questions) resolveDialog(id, false);
    await leaving;
  };
  await stay();
  expect(place.open).not.toHaveBeenCalled();
  hide();
  await stay();
  expect(place.open).toHaveBeenCalledOnce();
});

describe("what somebody types into a form", () => {
  it("is the touched fields alone, with what they began from, until they are as they were", () => {
    const { entry } = open();
    entry.change({ name: "Sho", text: "" });
    entry.follow({ name: "Bakery", text: "theirs" });
    entry.change({ name: "Shops" });
    expect(entry.edits).toMatchObject({ typed: { name: "Shops" }, began: { name: "Shop" } });
    entry.change({ name: "Bakery" });
    expect(entry.isUnsaved).toBe(false);
  });

  it("goes on during a save from what was sent", async () => {
    const { entry } = open();
    entry.change({ name: "sent", text: "a" });
    const saving = entry.save(async () => {});
    entry.change({ text: "ab" });
    await saving;
    expect(entry.edits).toMatchObject({ typed: { text: "ab" }, began: { text: "a" } });
  });

  it("stays when the same was changed elsewhere, and takes its place only once somebody insists", async () => {
    const { entry } = open();
    entry.change({ name: "mine", text: "mine" });
    const cause = { type: CHANGED_ELSEWHERE, fields: ["name"] };
    const refusal = Object.assign(new Error("No"), { data: { cause } });
    await expect(entry.save(() => Promise.reject(refusal))).rejects.toBe(refusal);
    expect(entry.edits).toMatchObject({
      typed: { name: "mine" },
      began: { name: "Shop" },
      refused: ["name"],
    });
    entry.follow({ name: "theirs", text: "" });
    entry.insist("name");
    expect(entry.edits.began.name).toBe("theirs");
  });

  it("is not touched by an answer that comes later", () => {
    const { entry } = open();
    const answer = entry.awaitAnswer();
    entry.change({ text: "typed since" });
    expect(answer({ name: "Better", text: "better" })).toEqual(["name"]);
    expect(entry.edits.typed).toEqual({ name: "Better", text: "typed since" });
  });
});

it("keeps what was typed over reloads, and in the browser's storage no longer than they take", async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal("sessionStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
    removeItem: (key: string) => void stored.delete(key),
  });
  const load = async () => {
    const page = new EventTarget();
    vi.stubGlobal("window", page);
    vi.resetModules();
    const { DraftKind: Kind } = await import("./drafts.js");
    expect(stored.size).toBe(0);
    return { kind: new Kind<Fields>("reloaded"), leave: () => page.dispatchEvent(new Event("pagehide")) };
  };
  try {
    const first = await load();
    first.kind.entryOf("shop/1").change({ text: "an hour's work" });
    expect(stored.size).toBe(0);
    first.leave();
    // This one never opens the form, and hands the text on.
    (await load()).leave();
    const { kind } = await load();
    expect(kind.findUnsaved()).toEqual({ object: "shop/1", typed: { text: "an hour's work" } });
  } finally {
    vi.unstubAllGlobals();
  }
});
