import { readFile, writeFile } from "node:fs/promises";
import { expect, it, onTestFinished, vi } from "vitest";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { BlueprintStore } from "../../../server/lab/store/blueprint-store.js";
import { getBlueprintPath } from "../../../server/store/paths.js";
import { server } from "../../kit/rpc.js";
import { boardAt, listenToToasts, placesOn, serveLab } from "./lab-server.fixture.js";
import type { OpenBlueprint } from "./open-blueprint.js";

const CHANGED_ELSEWHERE =
  "This blueprint changed in another window. Reload the page to pick up the latest — this change was not saved.";

const itself = (record: Blueprint) => record;
const undo = (window: OpenBlueprint, blueprintId: string) =>
  window.revise(
    () => server.blueprint.undo.mutate({ blueprintId, boardKey: "root" }),
    ({ blueprint }) => blueprint,
    "Failed to undo",
  );
const rename = (window: OpenBlueprint, blueprintId: string, name: string) =>
  window.request(() => server.blueprint.rename.mutate({ blueprintId, name }), itself);

it("saves once, after the last change", async () => {
  const { line, openWindow, stored } = await serveLab();
  const window = await openWindow();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  for (const x of [1, 2]) {
    window.changeBoard("root", boardAt({ a: x }));
    vi.advanceTimersByTime(500);
  }
  expect(window.get().indicator).toBe("Saving…");
  vi.advanceTimersByTime(300);
  // The server needs clocks that go.
  vi.useRealTimers();
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect([line.calls, placesOn(await stored())]).toEqual([["saveBoard"], { a: 2 }]);
});

it("takes back what has only just been drawn, a step for each press", async () => {
  const { id, line, openWindow, stored } = await serveLab();
  const window = await openWindow();
  window.openBoard("root");
  for (const x of [1, 2, 3]) {
    window.changeBoard("root", boardAt({ a: x }));
    if (x < 3) await window.store();
  }
  line.calls = [];
  const presses = [undo(window, id), undo(window, id)];
  expect(window.get().isHeld).toBe(true);
  window.changeBoard("root", boardAt({ lost: 1 }));
  await Promise.all(presses);
  expect(line.calls).toEqual(["saveBoard", "undo", "undo"]);
  expect([placesOn(window.boardOf("root")), placesOn(await stored())]).toEqual([{ a: 1 }, { a: 1 }]);
  expect(window.get().isHeld).toBe(false);
});

it("takes no change of its own for somebody else's", async () => {
  const { id, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  window.openBoard("root");
  window.changeBoard("root", boardAt({ a: 1 }));
  void rename(window, id, "Store");
  void window.request(
    () => server.blueprint.buildTarget.mutate({ blueprintId: id }),
    () => null,
  );
  window.changeBoard("root", boardAt({ a: 2 }));
  expect([await window.store(), toasts, placesOn(await stored())]).toEqual([true, [], { a: 2 }]);
});

it("overwrites nobody's work, and minds none on another board", async () => {
  const { id, api, line, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const mine = await openWindow();
  mine.changeBoard("root", boardAt({ a: 1, b: 1 }));
  await mine.store();
  const close = mine.openBoard("root");
  const other = await openWindow();

  other.changeBoard("a", boardAt({ inner: 1 }));
  await other.store();
  await rename(mine, id, "Store");
  mine.changeBoard("root", boardAt({ a: 2, b: 1 }));
  expect([await mine.store(), toasts]).toEqual([true, []]);

  // Also when the page reads of it while its own save is on the way.
  line.leave = async () => {
    line.leave = async () => {};
    await api.saveBoard({ blueprintId: id, boardKey: "a", board: boardAt({ inner: 2 }) });
    mine.take(await api.get({ blueprintId: id }));
  };
  mine.changeBoard("root", boardAt({ a: 3, b: 1 }));
  expect([await mine.store(), toasts]).toEqual([true, []]);

  other.take(await api.get({ blueprintId: id }));
  other.changeBoard("root", boardAt({ a: 3, b: 3 }));
  await other.store();
  await rename(mine, id, "Shop");
  for (const x of [4, 5]) {
    mine.changeBoard("root", boardAt({ a: x, b: 1 }));
    expect(await mine.store()).toBe(false);
  }
  expect(toasts).toEqual([CHANGED_ELSEWHERE, CHANGED_ELSEWHERE]);
  expect(placesOn(await stored())).toEqual({ a: 3, b: 3 });
  expect(placesOn(mine.boardOf("root"))).toEqual({ a: 5, b: 1 });
  // Opened again, the board is the latest.
  close();
  mine.openBoard("root");
  mine.changeBoard("root", { ...mine.boardOf("root"), nodes: mine.boardOf("root").nodes.slice(1) });
  expect([await mine.store(), placesOn(await stored())]).toEqual([true, { b: 3 }]);
});

it("knows its own work again when the answer got lost", async () => {
  const { line, openWindow, stored, api, id } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  line.way = () => "lost";
  window.changeBoard("root", boardAt({ a: 1 }));
  expect(await window.store()).toBe(false);
  expect(toasts.splice(0)).toEqual([
    "Plenara's server does not answer. What you draw is saved as soon as it is there again.",
  ]);
  expect(window.lastWords().isLost).toBe(true);
  line.way = () => "open";
  line.calls = [];
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect(line.calls).toEqual(["get"]);

  // Also when it was stored only after the page had asked.
  const { boards, updatedAt } = await api.get({ blueprintId: id });
  line.way = (procedures) => (procedures === "saveBoard" ? "down" : "open");
  window.changeBoard("root", boardAt({ a: 2 }));
  expect(await window.store()).toBe(false);
  line.way = () => "open";
  line.arrive = async () => {
    line.arrive = async () => {};
    await api.saveBoard({ blueprintId: id, boardKey: "root", board: boardAt({ a: 2 }) });
  };
  window.changeBoard("root", boardAt({ a: 3 }));
  expect([await window.store(), placesOn(await stored())]).toEqual([true, { a: 3 }]);
  expect([placesOn(boards.root), updatedAt < (window.get().record?.updatedAt ?? "")]).toEqual([
    { a: 1 },
    true,
  ]);
  expect(toasts.filter((text) => text === CHANGED_ELSEWHERE)).toEqual([]);
});

it("keeps what was drawn while the server was away, boards inside boards", async () => {
  const { line, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  line.way = () => "down";
  const close = window.openBoard("root");
  window.changeBoard("root", boardAt({ a: 1, b: 1 }));
  close();
  for (const key of ["b", "a"]) {
    const leave = window.openBoard(key);
    window.changeBoard(key, boardAt({ [`in-${key}`]: 1 }));
    leave();
  }
  window.changeBoard("in-a", boardAt({ deep: 1 }));
  window.changeBoard("root", boardAt({ a: 2 }));
  await vi.waitFor(() => expect(toasts).toHaveLength(1));
  line.way = () => "open";
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect(
    await Promise.all(["root", "a", "in-a", "b"].map(async (key) => placesOn(await stored(key)))),
  ).toEqual([{ a: 2 }, { "in-a": 1 }, { deep: 1 }, {}]);
  expect(toasts).toHaveLength(1);
});

it("keeps a refused board until it is corrected, and lets nothing overtake it", async () => {
  const { id, line, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  const [node] = boardAt({ a: 1 }).nodes;
  window.openBoard("root");
  window.changeBoard("root", { nodes: [{ ...(node ?? expect.fail()), name: "" }], edges: [] });
  await Promise.all([undo(window, id), undo(window, id)]);
  expect([toasts.length, line.calls, window.get().indicator]).toEqual([1, ["saveBoard"], ""]);
  expect(window.boardOf("root").nodes).toHaveLength(1);
  // Closing the window would lose it.
  expect(window.lastWords()).toEqual({ isLost: true });
  window.changeBoard("root", boardAt({ a: 1 }));
  expect([await window.store(), placesOn(await stored())]).toEqual([true, { a: 1 }]);
});

it("keeps an edit while the Lab's file can't be read or written, and then saves it", async () => {
  const { id, openWindow, stored } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  const file = getBlueprintPath(id);
  const text = await readFile(file, "utf8");
  await writeFile(file, text.slice(0, 100));
  window.changeBoard("root", boardAt({ a: 1 }));
  expect([await window.store(), window.lastWords().isLost]).toEqual([false, true]);
  await writeFile(file, text);
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect(placesOn(await stored())).toEqual({ a: 1 });

  const write = vi.spyOn(BlueprintStore.prototype, "saveBoard");
  onTestFinished(() => write.mockRestore());
  write.mockRejectedValueOnce(Object.assign(new Error("ENOSPC: no space left"), { code: "ENOSPC" }));
  window.changeBoard("root", boardAt({ a: 2 }));
  expect(await window.store()).toBe(false);
  await vi.waitFor(() => expect(window.get().indicator).toBe("Saved"));
  expect(placesOn(await stored())).toEqual({ a: 2 });
  expect(toasts).toEqual([
    expect.stringContaining("could not be read"),
    "What you draw can't be saved yet. Plenara keeps trying. ENOSPC: no space left",
  ]);
});

it("loads what is there after an undo without an answer", async () => {
  const { id, line, openWindow } = await serveLab();
  const toasts = listenToToasts();
  const window = await openWindow();
  window.openBoard("root");
  for (const x of [1, 2]) {
    window.changeBoard("root", boardAt({ a: x }));
    await window.store();
  }
  line.way = () => "lost";
  const answer = undo(window, id);
  await vi.waitFor(() => expect(toasts).toEqual(["Plenara's server does not answer."]));
  expect(window.get().isHeld).toBe(true);
  line.way = () => "open";
  expect(await answer).toBeNull();
  expect(placesOn(window.boardOf("root"))).toEqual({ a: 1 });
  window.changeBoard("root", boardAt({ a: 3 }));
  expect([await window.store(), toasts.length]).toEqual([true, 1]);
});

it("sends the last edit from a page that closes, and tells when it can't", async () => {
  const { id, line, openWindow, stored } = await serveLab();
  const window = await openWindow();
  expect(window.lastWords()).toEqual({ isLost: false });
  window.changeBoard("root", boardAt({ a: 1 }));
  window.sendLastWords();
  await vi.waitFor(async () => expect(placesOn(await stored())).toEqual({ a: 1 }));
  // The browser may bring the page back.
  window.changeBoard("root", boardAt({ a: 2 }));
  expect([await window.store(), placesOn(await stored())]).toEqual([true, { a: 2 }]);

  let answer = () => {};
  line.arrive = () => new Promise((done) => (answer = done));
  window.changeBoard("root", boardAt({ a: 3 }));
  const saved = window.store();
  await vi.waitFor(async () => expect(placesOn(await stored())).toEqual({ a: 3 }));
  expect(window.lastWords()).toMatchObject({ isLost: false, save: { blueprintId: id } });
  window.changeBoard("root", boardAt({ a: 4 }));
  expect(window.lastWords().isLost).toBe(true);
  line.arrive = async () => {};
  answer();
  await saved;
});
