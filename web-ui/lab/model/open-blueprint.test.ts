/*
 * Runs windows of the page against the server's real procedures, and compares what a window shows
 * with what is stored. A window's calls pass through `line`, where a test can delay them, lose
 * their responses or cut them off. `api` reaches the same store directly, so it serves as someone
 * else's change or as a look at the stored record. Windows learn about each other's work only when
 * a test hands them a record with `take`, or when they read one themselves.
 */
import { readFile, writeFile } from "node:fs/promises";
import { expect, it, onTestFinished, vi } from "vitest";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { BlueprintStore } from "../../../server/lab/store/blueprint-store.js";
import { getBlueprintPath } from "../../../server/store/paths.js";
import { server } from "../../kit/rpc.js";
import { boardAt, listenToToasts, positionsOn, serveLab } from "./lab-server.fixture.js";
import type { OpenBlueprint } from "./open-blueprint.js";

/**
 * Renaming answers with the whole record, so nothing has to be extracted from it.
 */
const itself = (record: Blueprint) => record;
/**
 * Passes "root" as the board whose last step must have been seen. The promise gives null if
 * nothing was undone, also when the window only showed a step that was new to it.
 */
const undo = (window: OpenBlueprint, blueprintId: string) =>
  window.revise(
    () => server.blueprint.undo.mutate({ blueprintId, boardKey: "root" }),
    ({ blueprint }) => blueprint,
    "Failed to undo",
    "root",
  );
const rename = (window: OpenBlueprint, blueprintId: string, name: string) =>
  window.request(() => server.blueprint.rename.mutate({ blueprintId, name }), itself);

it("saves once, after the last change", async () => {
  const { line, openWindow, stored } = await serveLab();
  const window = await openWindow();
  // Only the two functions behind the save delay are faked.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // The second change comes 500 ms after the first. At 1000 ms the first timer would have fired,
  // had the second change not replaced it.
  for (const x of [1, 2]) {
    window.changeBoard("root", boardAt({ a: x }));
    vi.advanceTimersByTime(500);
  }
  expect(window.get().indicator).toBe("Saving…");
  // Now 500 + 300 = 800 ms have passed since the last change, which is exactly the save delay.
  vi.advanceTimersByTime(300);
  // The server needs real timers.
  vi.useRealTimers();
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect([line.calls, positionsOn(await stored())]).toEqual([["saveBoard"], { a: 2 }]);
});

it("undoes what was drawn just now, one step per key press", async () => {
  const { id, line, openWindow, stored } = await serveLab();
  const window = await openWindow();
  window.openBoard("root");
  // Positions 1 and 2 are stored as separate steps, while 3 stays unsaved. The first undo must
  // therefore save 3 before it can take it back.
  for (const x of [1, 2, 3]) {
    window.changeBoard("root", boardAt({ a: x }));
    if (x < 3) await window.store();
  }
  line.calls = [];
  // Both presses are queued at once. The first saves the edit and undoes it, from 3 to 2. The
  // second has no unsaved edit, so it reads the board to check that the user has seen the last
  // step, and then goes from 2 to 1.
  const presses = [undo(window, id), undo(window, id)];
  expect(window.get().isHeld).toBe(true);
  // Refused because the board is held. If it were accepted, the answer to the undo would overwrite
  // it.
  window.changeBoard("root", boardAt({ lost: 1 }));
  await Promise.all(presses);
  expect(line.calls).toEqual(["saveBoard", "undo", "get", "undo"]);
  expect([positionsOn(window.boardOf("root")), positionsOn(await stored())]).toEqual([{ a: 1 }, { a: 1 }]);
  // The hold counts the waiting revisions, so it ends with the last one and not with the first.
  expect(window.get().isHeld).toBe(false);
});

it("doesn't mistake its own changes for those of others", async () => {
  const { id, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  window.openBoard("root");
  window.changeBoard("root", boardAt({ a: 1 }));
  void rename(window, id, "Store");
  // This answer yields no record, so `request` reads the blueprint again. The window thus gets
  // newer records while its edit is still unsaved.
  void window.request(
    () => server.blueprint.buildTarget.mutate({ blueprintId: id }),
    () => null,
  );
  // Runs before the queued calls start, so both of them finish with this edit pending. It must
  // survive their records and be saved without a notice.
  window.changeBoard("root", boardAt({ a: 2 }));
  expect([await window.store(), toasts, positionsOn(await stored())]).toEqual([true, [], { a: 2 }]);
});

it("shows what others change on an open board, and merges its own edits with that", async () => {
  const { id, api, line, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const [mine, other] = [await openWindow(), await openWindow()];
  mine.openBoard("root");
  mine.changeBoard("root", boardAt({ a: 1, b: 1 }));
  await mine.store();
  other.take(await api.get({ blueprintId: id }));
  other.changeBoard("root", boardAt({ a: 1, b: 2, c: 1 }));
  await other.store();

  mine.changeBoard("root", boardAt({ a: 2, b: 1 }));
  // The page reads the blueprint while its own save is still running.
  line.leave = async () => {
    // Replaces itself first, so that the read happens during one call only.
    line.leave = async () => {};
    mine.take(await api.get({ blueprintId: id }));
    // The newer record already has b: 2 and `c`, but it can't be merged while a save is running.
    // The window keeps showing its own board until the save is settled.
    expect(positionsOn(mine.boardOf("root"))).toEqual({ a: 2, b: 1 });
  };
  await mine.store();
  // `a` comes from this window, `b` and `c` from the other. This window sent b: 1, but that equals
  // the board it began with, so it doesn't count as an edit.
  const both = { a: 2, b: 2, c: 1 };
  expect([positionsOn(await stored()), positionsOn(mine.boardOf("root"))]).toEqual([both, both]);

  // Merge changes of the other window twice: first with unsaved edits in this window, then without.
  mine.changeBoard("root", boardAt({ ...both, a: 3 }));
  other.take(await api.get({ blueprintId: id }));
  for (const b of [4, 5]) {
    other.changeBoard("root", boardAt({ ...both, b }));
    await other.store();
    mine.take(await api.get({ blueprintId: id }));
    // In the first round, a: 3 is still an unsaved edit here. In the second it is stored, and the
    // window simply follows the record.
    expect(positionsOn(mine.boardOf("root"))).toEqual({ a: 3, b, c: 1 });
    await mine.store();
    other.take(await api.get({ blueprintId: id }));
    // The other window has read a: 3 by now. Without this line its next board would set `a` back
    // to 2, as an edit of its own.
    both.a = 3;
  }
  expect(toasts).toEqual([]);
});

it("keeps what is drawn inside a part that another window deletes", async () => {
  const { id, api, openWindow, stored } = await serveLab();
  const [mine, other] = [await openWindow(), await openWindow()];
  // Gives both windows the same record, so that neither lacks a change of the other when the next
  // step starts.
  const follow = async () => {
    for (const window of [mine, other]) window.take(await api.get({ blueprintId: id }));
  };
  // The boards are nested: `shop` is on the root, `orders` inside `shop`, and `table` inside
  // `orders`.
  mine.changeBoard("root", boardAt({ shop: 1, b: 1 }));
  mine.changeBoard("shop", boardAt({ orders: 1 }));
  mine.changeBoard("orders", boardAt({ table: 1 }));
  await mine.store();
  await follow();

  // The deleted part may be several levels above the board that is edited.
  mine.openBoard("orders");
  mine.changeBoard("orders", boardAt({ table: 2 }));
  // Leaving out `shop` deletes it, and with it the board that the first window is editing two
  // levels below.
  other.changeBoard("root", boardAt({ b: 1 }));
  await other.store();
  mine.take(await api.get({ blueprintId: id }));
  expect([mine.isUnsaved("orders"), await mine.store()]).toEqual([true, true]);
  // Saving the inner board brings back `shop` at its old position, next to `b`.
  expect([positionsOn(await stored()), positionsOn(await stored("orders"))]).toEqual([
    { b: 1, shop: 1 },
    { table: 2 },
  ]);

  // Now the drawing inside `b` is saved first, and then the other window deletes `b` without knowing about the drawing.
  await follow();
  // This deletion is drawn before the other drawing is stored, and sent after it. The window can't
  // know what it would destroy, so `b` stays.
  other.changeBoard("root", boardAt({ shop: 1 }));
  mine.changeBoard("b", boardAt({ first: 1 }));
  await mine.store();
  await other.store();
  expect([positionsOn(await stored()), positionsOn(await stored("b"))]).toEqual([
    { b: 1, shop: 1 },
    { first: 1 },
  ]);
  // A window that has read the drawing can delete the part, and so can the window that has drawn it.
  await follow();
  other.changeBoard("root", boardAt({ shop: 1 }));
  await other.store();
  await follow();
  mine.changeBoard("shop", boardAt({ orders: 2 }));
  await mine.store();
  // No read is needed before this. The answers to its own saves have already told the window what
  // is inside `shop`.
  mine.changeBoard("root", boardAt({}));
  await mine.store();
  expect(positionsOn(await stored())).toEqual({});
});

it.each(["deletes it", "takes it back"])(
  "keeps the first drawing inside a part when another window %s",
  async (way) => {
    const { id, api, openWindow, stored } = await serveLab();
    await api.saveBoard({ blueprintId: id, boardKey: "root", board: boardAt({ b: 1 }) });
    // A second step that only adds `shop`, so that an undo in the other window removes exactly
    // this part.
    await api.saveBoard({ blueprintId: id, boardKey: "root", board: boardAt({ b: 1, shop: 1 }) });
    const [mine, other] = [await openWindow(), await openWindow()];
    mine.openBoard("shop");
    mine.changeBoard("shop", boardAt({ first: 1 }));
    if (way === "deletes it") other.changeBoard("root", boardAt({ b: 1 }));
    else await undo(other, id);
    await other.store();
    mine.take(await api.get({ blueprintId: id }));
    mine.changeBoard("shop", boardAt({ first: 1, second: 1 }));
    // This root board lacks `shop` but is no wish to delete it. The unsaved drawing inside brings
    // the part back, while b: 2 is stored as well.
    mine.changeBoard("root", boardAt({ b: 2 }));
    expect([mine.get().refusal, await mine.store()]).toEqual([null, true]);
    expect([positionsOn(await stored()), positionsOn(await stored("shop"))]).toEqual([
      { b: 2, shop: 1 },
      { first: 1, second: 1 },
    ]);
  },
);

it("shows a step that was just made elsewhere before Ctrl+Z undoes it", async () => {
  const { id, api, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  window.openBoard("root");
  window.changeBoard("root", boardAt({ shop: 1 }));
  await window.store();
  const addNodes = [{ ref: "cache", type: "cache" as const, name: "Redis" }];
  // In this mode a proposal changes the board at once. The call bypasses the window, which still
  // shows only `shop`.
  await api.setWriteMode({ blueprintId: id, writeMode: "direct" });
  await api.propose({ blueprintId: id, proposal: { boardKey: "root", addNodes } });
  // The check before the undo finds a board that differs from the one shown. It displays the
  // second node and undoes nothing.
  expect([await undo(window, id), window.boardOf("root").nodes.length]).toEqual([null, 2]);
  expect(toasts).toEqual(["This board has just been changed elsewhere. Ctrl+Z undoes that."]);
  // The new step is on the screen now, so the same key press removes it and leaves `shop`.
  await undo(window, id);
  expect(positionsOn(await stored())).toEqual({ shop: 1 });
});

it("stores a save only once if its response was lost, and then saves what was drawn since", async () => {
  const { line, openWindow, stored, api, id } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  // The server stores the board, but for the page the call has failed. It can't tell this from a
  // save that never arrived.
  line.way = () => "lost";
  window.changeBoard("root", boardAt({ a: 1 }));
  expect(await window.store()).toBe(false);
  expect(toasts).toEqual([
    "Plenara's server does not answer. What you draw is saved as soon as it is there again.",
  ]);
  // Here `undo` is the record's list of steps per board, and hides the helper of the same name. It
  // already contains the step of the lost save.
  const { undo } = await api.get({ blueprintId: id });
  window.changeBoard("root", boardAt({ a: 2 }));
  line.way = () => "open";
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  const record = await api.get({ blueprintId: id });
  // The window first repeats the board it had sent, then sends a: 2. Only the second may add a
  // step; a repeated save that counted as new would make it two.
  expect([positionsOn(await stored()), record.undo.root?.length]).toEqual([
    { a: 2 },
    (undo.root?.length ?? 0) + 1,
  ]);
});

it("keeps what was drawn while the server was unreachable, including boards inside boards", async () => {
  const { line, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  line.way = () => "down";
  const close = window.openBoard("root");
  // Nothing reaches the server from here on, so the boards inside `a` and `b` belong to nodes that
  // it doesn't know yet.
  window.changeBoard("root", boardAt({ a: 1, b: 1 }));
  close();
  for (const key of ["b", "a"]) {
    const leave = window.openBoard(key);
    window.changeBoard(key, boardAt({ [`in-${key}`]: 1 }));
    leave();
  }
  window.changeBoard("in-a", boardAt({ deep: 1 }));
  // Removes `b`, and with it the unsaved board inside. `a` remains, so its inner boards must still
  // be saved, outer ones first.
  window.changeBoard("root", boardAt({ a: 2 }));
  await vi.waitFor(() => expect(toasts).toHaveLength(1));
  line.way = () => "open";
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect(
    await Promise.all(["root", "a", "in-a", "b"].map(async (key) => positionsOn(await stored(key)))),
  ).toEqual([{ a: 2 }, { "in-a": 1 }, { deep: 1 }, {}]);
  // The retries in between fail silently. The user is told once, not once per attempt.
  expect(toasts).toHaveLength(1);
});

it("refuses edits that could not be stored, and accepts the next one", async () => {
  const { openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  window.openBoard("root");
  // Exactly the maximum of 200 nodes, so this board is accepted and one more node is too many.
  const full = boardAt(Object.fromEntries(Array.from({ length: 200 }, (_, at) => [`n${at}`, at])));
  window.changeBoard("root", full);
  const [first, ...others] = full.nodes;
  const tooMany = { ...full, nodes: [...full.nodes, ...boardAt({ more: 1 }).nodes] };
  // `first` may be undefined for the type checker. `expect.fail()` throws, so the test would stop
  // there instead of building a broken node.
  const nameless = { ...full, nodes: [{ ...(first ?? expect.fail()), name: "" }, ...others] };
  expect([tooMany, nameless].map((board) => window.changeBoard("root", board))).toEqual([false, false]);
  expect(toasts).toEqual(["Board exceeds max nodes (200 max)", "A node needs a name."]);
  // The refused boards left no trace, so the next edit starts from the full board and is saved
  // with 199 nodes.
  window.changeBoard("root", { ...full, nodes: others });
  expect([await window.store(), (await stored())?.nodes.length]).toEqual([true, 199]);
});

it("explains why the edits of two windows exceed a limit together, and saves them once there is room", async () => {
  const { id, api, openWindow, stored } = await serveLab();
  const [mine, other] = [await openWindow(), await openWindow()];
  // With 199 shared nodes, each window can add one and stay within 200. Merged, they would have
  // 201, which neither window can notice while drawing.
  const many = Object.fromEntries(Array.from({ length: 199 }, (_, at) => [`n${at}`, at]));
  mine.changeBoard("root", boardAt(many));
  await mine.store();
  other.take(await api.get({ blueprintId: id }));
  mine.openBoard("root");
  mine.changeBoard("root", boardAt({ ...many, mine: 1 }));
  other.changeBoard("root", boardAt({ ...many, other: 1 }));
  await other.store();
  expect(await mine.store()).toBe(false);
  expect(mine.get()).toMatchObject({ indicator: "Not saved", refusal: "Board exceeds max nodes (200 max)" });
  // A refused board isn't sent when the page closes, so the user has to be warned that it would be
  // lost.
  expect(mine.lastWords()).toEqual({ saves: [], isLost: true });
  other.changeBoard("root", boardAt(many));
  await other.store();
  // The newer record has room again. Taking it clears the refusal and starts a new save without
  // any action by the user.
  mine.take(await api.get({ blueprintId: id }));
  await vi.waitFor(() => expect(mine.get().indicator).toBe("Saved"));
  expect((await stored())?.nodes.some((node) => node.id === "mine")).toBe(true);
});

it("keeps an edit while the Lab's file can't be read or written, and then saves it", async () => {
  const { id, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  const file = getBlueprintPath(id);
  const text = await readFile(file, "utf8");
  // Cuts the file off after 100 characters, so that the server can't read it. The old text is put
  // back below.
  await writeFile(file, text.slice(0, 100));
  window.changeBoard("root", boardAt({ a: 1 }));
  expect([await window.store(), window.lastWords().isLost]).toEqual([false, true]);
  await writeFile(file, text);
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect(positionsOn(await stored())).toEqual({ a: 1 });

  const write = vi.spyOn(BlueprintStore.prototype, "saveBoard");
  onTestFinished(() => write.mockRestore());
  // Fails a single time. The spy then calls the real method again, so the automatic retry
  // succeeds.
  write.mockRejectedValueOnce(Object.assign(new Error("ENOSPC: no space left"), { code: "ENOSPC" }));
  window.changeBoard("root", boardAt({ a: 2 }));
  expect(await window.store()).toBe(false);
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect(positionsOn(await stored())).toEqual({ a: 2 });
  expect(toasts).toEqual([
    expect.stringContaining("could not be read"),
    "What you draw can't be saved yet. Plenara keeps trying. ENOSPC: no space left",
  ]);
});

it("loads the current board after an undo without a response", async () => {
  const { id, line, openWindow } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  window.openBoard("root");
  for (const x of [1, 2]) {
    window.changeBoard("root", boardAt({ a: x }));
    await window.store();
  }
  // The server does undo the step, but the page doesn't learn of it. The read before the undo is
  // lost as well, which the window ignores.
  line.way = () => "lost";
  const answer = undo(window, id);
  await vi.waitFor(() => expect(toasts).toEqual(["Plenara's server does not answer."]));
  // The window keeps reading until it gets an answer. Until then its board may be outdated, so
  // drawing stays blocked.
  expect(window.get().isHeld).toBe(true);
  line.way = () => "open";
  // Null means that no answer to the undo came, not that the board is unchanged: the read shows a:
  // 1.
  expect(await answer).toBeNull();
  expect(positionsOn(window.boardOf("root"))).toEqual({ a: 1 });
  window.changeBoard("root", boardAt({ a: 3 }));
  expect([await window.store(), toasts]).toEqual([true, ["Plenara's server does not answer."]]);
});

it("sends all unsaved edits when the page closes, and reports if it can't", async () => {
  const { openWindow, stored } = await serveLab();
  const window = await openWindow();
  window.changeBoard("root", boardAt({ a: 1 }));
  // The server must have node `a` before the page closes. Otherwise the board inside it could not
  // be sent along with the root.
  await window.store();
  window.changeBoard("root", boardAt({ a: 2, b: 1 }));
  window.changeBoard("a", boardAt({ inner: 1 }));
  expect(window.lastWords().isLost).toBe(false);
  window.sendLastWords();
  // Nothing can be awaited while a page closes, so the test looks repeatedly until the board has
  // arrived.
  await vi.waitFor(async () => expect(positionsOn(await stored("a"))).toEqual({ inner: 1 }));
  expect(positionsOn(await stored())).toEqual({ a: 2, b: 1 });
  // The browser may restore the closed page, and then the user can continue to draw.
  window.changeBoard("root", boardAt({ a: 3, b: 1 }));
  expect([await window.store(), positionsOn(await stored())]).toEqual([true, { a: 3, b: 1 }]);
  // The server doesn't have the node yet that this board belongs to.
  window.changeBoard("root", boardAt({ a: 3, b: 1, c: 1 }));
  window.changeBoard("c", boardAt({ inner: 1 }));
  // The root could still be sent, but the board inside `c` is held back. One save for two unsaved
  // boards counts as a loss.
  expect(window.lastWords().isLost).toBe(true);
});
