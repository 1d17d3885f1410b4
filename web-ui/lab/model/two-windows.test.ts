import { expect, it, vi } from "vitest";
import type { Blueprint, BlueprintBoard } from "../../../common/records/blueprint.js";
import type { BlueprintStore } from "../../../server/lab/store/blueprint-store.js";
import { server } from "../../kit/rpc.js";
import { boardAt, listenToToasts, placesOn, serveLab } from "./lab-server.fixture.js";

const STEPS = 60;
const NODES = ["a", "b"] as const;

/** The same sequence for the same seed. */
function randomFrom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

/** Where each of the two nodes was put by a save, and the saves that changed what their window had not moved. */
function watchSaves(store: BlueprintStore, blueprint: Blueprint) {
  let last: BlueprintBoard | undefined = blueprint.boards.root;
  const saved = { a: new Set<number>(), b: new Set<number>() };
  const overwriting: unknown[] = [];
  const { saveBoard, undoBoard, acceptProposal } = store;
  vi.spyOn(store, "saveBoard").mockImplementation(async (...input) => {
    const record = await saveBoard.apply(store, input);
    const [before, after] = [placesOn(last), placesOn(input[2])];
    const moved = NODES.filter((node) => after[node] !== before[node]);
    const isAnyGone = Object.keys(before).some((node) => !(node in after));
    if (moved.length > 1 || isAnyGone) overwriting.push({ before, after });
    for (const node of moved) saved[node].add(after[node] ?? -1);
    last = record.boards.root;
    return record;
  });
  // These may take back or add what they like.
  const follow = <Answer extends { blueprint: Blueprint }>(answer: Answer) => {
    last = answer.blueprint.boards.root;
    return answer;
  };
  vi.spyOn(store, "undoBoard").mockImplementation((...input) => undoBoard.apply(store, input).then(follow));
  vi.spyOn(store, "acceptProposal").mockImplementation((...input) =>
    acceptProposal.apply(store, input).then(follow),
  );
  return { saved, overwriting };
}

it.each([1, 2])("stores each edit or says that it did not, and overwrites none (%i)", async (seed) => {
  const random = randomFrom(seed * 7_919);
  const { id: blueprintId, api, store, line, openWindow } = await serveLab();
  const root = { blueprintId, boardKey: "root" };
  await api.saveBoard({ ...root, board: boardAt({ a: 0, b: 0 }) });
  const { saved, overwriting } = watchSaves(store, await api.get({ blueprintId }));
  line.way = (calls) => (calls.includes("saveBoard") && random(8) === 0 ? "lost" : "open");
  line.arrive = () => new Promise((done) => setTimeout(done, random(6)));
  const toasts = listenToToasts();
  const refusals = () => toasts.filter((text) => text.includes("in another window")).length;
  let edits = 0;

  /** Somebody who moves one of the nodes, and opens the board anew after a refusal. */
  const work = async (node: (typeof NODES)[number]) => {
    const window = await openWindow();
    let close = window.openBoard("root");
    const move = async (isPatient: boolean) => {
      edits += 1;
      const x = edits;
      const told = refusals();
      const board = window.boardOf("root");
      const nodes = board.nodes.map((other) => (other.id === node ? { ...other, x } : other));
      window.changeBoard("root", { ...board, nodes });
      if (!isPatient) return;
      // Without an answer it is tried again.
      while (!(await window.store()) && refusals() === told);
      expect(saved[node].has(x) || refusals() > told).toBe(true);
      if (refusals() === told) return;
      close();
      window.take(await api.get({ blueprintId }));
      close = window.openBoard("root");
    };
    const others = [
      () => move(false),
      async () => window.take(await api.get({ blueprintId })),
      () =>
        window
          .request(
            () => server.blueprint.rename.mutate({ blueprintId, name: `Shop ${edits}` }),
            (record) => record,
          )
          // It may have gone with a save whose answer got lost.
          .catch(() => null),
      () =>
        window.revise(
          () => server.blueprint.undo.mutate(root),
          ({ blueprint }) => blueprint,
          "",
        ),
      async () => {
        const addNodes = [{ ref: "new", type: "service" as const, name: "New" }];
        const { proposalId } = await api.propose({ blueprintId, proposal: { boardKey: "root", addNodes } });
        const accepted = { blueprintId, proposalId: proposalId ?? "" };
        await window.revise(
          () => server.blueprint.acceptProposal.mutate(accepted),
          ({ blueprint }) => blueprint,
          "",
        );
      },
    ];
    for (let step = 0; step < STEPS; step += 1) await (others[random(10)] ?? (() => move(true)))();
    await window.store();
  };
  await Promise.all(NODES.map(work));
  expect(overwriting).toEqual([]);
  // Whoever comes second each time gets little through.
  expect(saved.a.size + saved.b.size).toBeGreaterThan(STEPS / 4);
});
