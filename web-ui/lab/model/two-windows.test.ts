/*
 * Lets two windows edit the same blueprint at once over an unreliable line, while proposals add
 * nodes in between, and checks that nothing gets lost. Each window moves its own node on the root
 * board and draws on that node's board. Both store until they succeed, and only then are the
 * stored boards compared with the last edits and with what each window shows.
 */
import { expect, it } from "vitest";
import { boardAt, listenToToasts, positionsOn, serveLab } from "./lab-server.fixture.js";
import type { OpenBlueprint } from "./open-blueprint.js";

const STEPS = 60;
const NODES = ["a", "b"] as const;

/** Returns a generator of random numbers. The same seed always returns the same sequence. */
function randomFrom(seed: number): (below: number) => number {
  // The seed must not be 0, or every number would be 0. The product stays far below 2^53, so the
  // arithmetic is exact.
  let state = seed;
  return (below) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

it.each([1, 2, 3])(
  "stores every edit of two windows, despite agents and lost connections (%i)",
  async (seed) => {
    const random = randomFrom(seed * 7_919);
    const { id: blueprintId, api, line, openWindow, stored } = await serveLab();
    const root = { blueprintId, boardKey: "root" };
    await api.saveBoard({ ...root, board: boardAt({ a: 0, b: 0 }) });
    await api.setWriteMode({ blueprintId, writeMode: "direct" });
    line.way = (calls) => {
      // Of twelve equally likely draws for a save, one is "lost", one is "down" and ten are
      // "open". Calls without a save stay "open" and draw no number.
      const chance = calls.includes("saveBoard") ? random(12) : 2;
      return chance === 0 ? "lost" : chance === 1 ? "down" : "open";
    };
    line.arrive = () => new Promise((done) => setTimeout(done, random(6)));
    const toasts = listenToToasts();
    const windows = await Promise.all(NODES.map(openWindow));
    // The last position that each window gave its node, and so what the stored board must show in
    // the end.
    const last = { a: 0, b: 0 };
    let agents = 0;

    /** Simulates a user who moves one of the nodes, and draws inside it. */
    const work = async (window: OpenBlueprint, node: (typeof NODES)[number]) => {
      for (const key of ["root", node]) window.openBoard(key);
      // The draw below is from 0 to 7 but there are three actions, so on average five of eight
      // steps only edit.
      const others = [
        async () => window.take(await api.get({ blueprintId })),
        async () => void (await window.store()),
        async () => {
          agents += 1;
          const addNodes = [{ ref: "new", type: "service" as const, name: `New ${agents}` }];
          await api.propose({ blueprintId, proposal: { boardKey: "root", addNodes } });
        },
      ];
      for (let step = 1; step <= STEPS; step += 1) {
        // Read again in each step, because the actions in between can change the window's board. A
        // copy from before the loop would undo those changes.
        const board = window.boardOf("root");
        const nodes = board.nodes.map((other) => (other.id === node ? { ...other, x: step } : other));
        window.changeBoard("root", { ...board, nodes });
        window.changeBoard(node, boardAt({ [`in-${node}`]: step }));
        last[node] = step;
        await others[random(8)]?.();
      }
      // Repeats until the store succeeds, since a single attempt can fail on the line.
      while (!(await window.store()));
    };
    await Promise.all(NODES.map((node, at) => work(windows[at] ?? expect.fail(), node)));
    const board = await stored();
    // Matches only the two moved nodes, because the board also holds those that the proposals
    // added. The next check counts them all.
    expect(positionsOn(board)).toMatchObject(last);
    expect(board?.nodes).toHaveLength(2 + agents);
    for (const node of NODES) expect(positionsOn(await stored(node))).toEqual({ [`in-${node}`]: STEPS });
    const record = await api.get({ blueprintId });
    for (const window of windows) {
      // The other window may have stored something later, so each one takes the final record
      // before the comparison.
      window.take(record);
      expect(window.boardOf("root")).toEqual(board);
    }
    expect(toasts.filter((text) => !text.includes("does not answer"))).toEqual([]);
  },
);
