/*
 * Tests the blueprint store against real files in a sandbox. Each test starts with a new store and
 * one blueprint, whose id is shared through `id`. Changes go through `store`, while the helpers
 * read through another instance, so they see what was written to the file and not what `store` has
 * cached. Boards are keyed by the node they are drawn inside: saving board `a` needs a node `a` on
 * a board that can be reached from the root.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { getBlueprintPath } from "../../store/paths.js";
import { blueprintOf, boardOf, nodeOf } from "../blueprint.fixture.js";
import { BlueprintStore } from "./blueprint-store.js";

let store: BlueprintStore;
let id: string;

beforeEach(async () => {
  // Comes before `create`, which already writes a file.
  openSandbox({ apply: true });
  store = new BlueprintStore();
  // The parentheses are needed because a statement that starts with a brace would be read as a
  // block.
  ({ id } = await store.create("Shop", "/code/shop"));
});

/**
 * A new instance has an empty cache, so this reads the file. A missing or unreadable blueprint
 * gives an empty object.
 */
const boardsOf = async (id: string) => (await new BlueprintStore().get(id))?.boards ?? {};
const keysOf = async (id: string) => Object.keys(await boardsOf(id)).join(" ");

describe("saving a board", () => {
  // `changeQueue` keeps `changedAt`, so the stamp from before the three queue changes is still
  // accepted. The save then moves `changedAt`, and the same stamp is refused. Two proposals minus
  // the rejected one leave one, which the save must keep.
  it("accepts an older stamp if only proposals have changed since, and refuses it otherwise", async () => {
    const loaded = await store.get(id);
    const { proposal } = await store.propose(id, proposalFor("root"));
    await store.propose(id, proposalFor("root"));
    await store.rejectProposal(id, proposal.id);
    const saved = await store.saveBoard(id, "root", boardOf("a"), loaded?.updatedAt);
    expect(saved.proposals).toHaveLength(1);

    const stale = loaded?.updatedAt ?? "";
    await expect(store.saveBoard(id, "root", boardOf("b"), stale)).rejects.toMatchObject({
      name: "StaleBlueprintError",
      expectedUpdatedAt: stale,
      actualUpdatedAt: saved.updatedAt,
    });
    expect(await boardsOf(id)).toEqual({ root: boardOf("a") });
  });

  it("keeps a deleted node if the window didn't know what had been drawn inside before a restart", async () => {
    const root = boardOf("a");
    await store.saveBoard(id, "root", root);
    const { updatedAt: seen } = await store.saveBoard(id, "a", boardOf("x"));
    const { updatedAt: last } = await store.saveBoard(id, "a", boardOf("x y"));
    // A new store doesn't know when each board changed, so `changesOf` starts them all at the
    // blueprint's `changedAt`, here equal to `last`. With the stamp `seen`, board `a` counts as
    // changed later and its node stays. With `last` it isn't later, so the node goes. Both passes
    // must use this one store, because it keeps the times set in the first pass.
    const restarted = new BlueprintStore();
    for (const [stamp, keys] of [
      [seen, "root a"],
      [last, "root"],
    ]) {
      // `root` is what the user started from, so the empty board means that they deleted `a`.
      await restarted.saveBoard(id, "root", boardOf(""), stamp, root);
      expect(await keysOf(id)).toBe(keys);
    }
  });

  it("uses a new stamp for each change, even within a millisecond or if the clock was set back", async () => {
    // The clock stands still, at a time before the blueprint was created, so stamps taken from it
    // alone would be equal. Only `Date` is faked, so the timers that the store waits for still
    // run.
    vi.useFakeTimers({ now: Date.parse("2020-01-01"), toFake: ["Date"] });
    const stamps = [];
    for (const name of ["One", "Two", "Three"]) stamps.push((await store.rename(id, name)).updatedAt);
    vi.useRealTimers();
    expect(new Set(stamps).size).toBe(3);
    // Stamps are compared as text in the store, so their text order must match the order of the
    // changes.
    expect([...stamps].sort()).toEqual(stamps);
  });

  // No node is named `constructor` here, but every plain object inherits a property with that
  // name, so a lookup that isn't limited to own keys would find something. The second case has an
  // edge without its nodes, and the third is one node over the limit.
  it.each([
    ["constructor", boardOf(""), "Unreachable board key: constructor"],
    [
      "root",
      { nodes: [], edges: boardOf("a b", "a-b").edges },
      "Edge references a node not on this board: a-b",
    ],
    [
      "root",
      { nodes: range(201).map((at) => nodeOf(`n${at}`)), edges: [] },
      "Board exceeds max nodes (200 max)",
    ],
  ])("refuses an invalid board for %j", async (key, board, sentence) => {
    await expect(store.saveBoard(id, key, board)).rejects.toThrow(sentence);
  });

  it("keeps 20 steps, and supports nodes that are named like an object's built-in properties", async () => {
    // The 22 saves make 22 steps, of which the oldest two are dropped. Each board has the node
    // `constructor`, so that a board can be drawn inside it below.
    for (const at of range(22)) await store.saveBoard(id, "root", boardOf(`constructor n${at}`));
    await store.saveBoard(id, "constructor", boardOf("x"));
    const saved = await store.saveBoard(id, "constructor", boardOf("y"));
    expect(saved.undo.root).toHaveLength(20);
    // The first save of this board creates it and adds no step, so only the change from `x` to `y`
    // counts.
    expect(saved.undo.constructor).toHaveLength(1);
    expect((await store.undoBoard(id, "constructor")).blueprint.boards.constructor).toEqual(boardOf("x"));
  });
});

describe("the history", () => {
  it("restores everything inside a deleted node, two levels deep, even after a restart", async () => {
    await store.saveBoard(id, "root", boardOf("a b"));
    await store.saveBoard(id, "a", boardOf("c"));
    await store.saveBoard(id, "c", boardOf("d"));
    const before = await boardsOf(id);
    // Deleting `a` also removes the boards `a` and `c`, since neither can be reached from the root
    // any more.
    await store.saveBoard(id, "root", boardOf("b"));
    expect(await keysOf(id)).toBe("root");

    // The new store has nothing in memory, so the removed boards must come from the history in the
    // file.
    const next = new BlueprintStore();
    const { undone, blueprint } = await next.undoBoard(id, "root");
    expect(undone).toBe(true);
    expect(blueprint.boards).toEqual(before);
    await next.redoBoard(id, "root");
    expect(await keysOf(id)).toBe("root");
  });

  it("restores what was drawn inside a node that an undo has removed, even after another change", async () => {
    await store.saveBoard(id, "root", boardOf("a"));
    await store.saveBoard(id, "root", boardOf("a b"));
    await store.saveBoard(id, "b", boardOf("c"));
    await store.saveBoard(id, "b", boardOf("c d"));
    await store.undoBoard(id, "root");
    await store.saveBoard(id, "root", boardOf("a e"));
    await store.undoBoard(id, "root");
    // The undone state isn't lost when a new change follows. The first undo goes from `a b` to
    // `a`, the save to `a e`, the second undo back to `a`, and this one to `a b`, with the latest
    // board inside `b`.
    const { blueprint } = await store.undoBoard(id, "root");
    expect(blueprint.boards).toEqual({ root: boardOf("a b"), b: boardOf("c d") });
  });

  it("has nothing to undo on a new board, and writes nothing then", async () => {
    const { updatedAt } = await store.saveBoard(id, "root", boardOf("a"));
    await store.saveBoard(id, "a", boardOf("b"));
    await store.undoBoard(id, "root");
    await store.redoBoard(id, "root");
    const before = await store.get(id);
    // The first redo used up the only step, so this one gets null from `stepHistory` and the file
    // stays as it is. An equal record, including its stamp, shows that.
    expect(await store.redoBoard(id, "root")).toEqual({ redone: false, blueprint: before });
    expect(before?.updatedAt).not.toBe(updatedAt);
  });

  it("skips a damaged step", async () => {
    await store.saveBoard(id, "root", boardOf("a"));
    await store.saveBoard(id, "root", boardOf("b"));
    const file = JSON.parse(await readFile(getBlueprintPath(id), "utf8"));
    // The steps are the empty board and then `a`, with the newest last. With the newest damaged,
    // the undo goes on to the empty board.
    file.undo.root[1] = { board: "gone" };
    await writeFile(getBlueprintPath(id), JSON.stringify(file));
    expect((await store.undoBoard(id, "root")).blueprint.boards).toEqual({ root: boardOf("") });
  });

  it("goes back and forth through the same boards, whatever was changed", async () => {
    // The fixed seed repeats the same choices in each run, so a failure can be reproduced.
    const random = seededRandom(7);
    // The random number is below 1, so the index stays within the list. An empty list gives
    // undefined.
    const pick = <T>(list: readonly T[]): T | undefined => list[Math.floor(random() * list.length)];
    for (let round = 0; round < 3; round++) {
      ({ id } = await store.create("Random", "/code/random"));
      for (let step = 0; step < 15; step++) await changeSomething(store, id, pick, `${round}x${step}`);
      const states = [await boardsOf(id)];
      while ((await store.undoBoard(id, "root")).undone) states.push(await boardsOf(id));
      // Makes sure that the random changes left at least three steps to redo.
      expect(states.length).toBeGreaterThan(3);
      // The states run from newest to oldest, and the last one is the current board. With states
      // C, B, A, the redos must therefore give B and then C.
      for (const state of states.slice(0, -1).reverse()) {
        expect((await store.redoBoard(id, "root")).redone).toBe(true);
        expect(await boardsOf(id)).toEqual(state);
      }
    }
  });
});

/** Makes a random change to the top board, whose history is tested. Also creates boards inside its nodes. */
async function changeSomething(
  store: BlueprintStore,
  id: string,
  pick: <T>(list: readonly T[]) => T | undefined,
  name: string,
): Promise<void> {
  const boards = await boardsOf(id);
  const { nodes } = boards.root ?? boardOf("");
  const node = pick(nodes);
  // Listing `add` twice makes it twice as likely as each other action, so the board tends to grow.
  const action = pick(["add", "add", "open", "delete", "duplicate", "propose"]);
  if (action === "propose") await store.applyProposalNow(id, proposalFor("root"));
  else if (!node || action === "add") {
    // The name contains the round and the step, such as `n0x3`, so ids don't repeat within a
    // blueprint.
    await store.saveBoard(id, "root", { nodes: [...nodes, nodeOf(`n${name}`)], edges: [] });
  } else if (action === "duplicate") await store.duplicateNode(id, "root", node.id);
  else if (action === "delete") {
    // Saving without edges matters after a proposal, because an edge to the deleted node would
    // make the board invalid.
    await store.saveBoard(id, "root", { nodes: nodes.filter((other) => other !== node), edges: [] });
  } else if (!boards[node.id]) {
    // Creating the first board inside a node isn't a step in the history, so make a step right after it.
    await store.saveBoard(id, node.id, boardOf(`in${name}`));
    // Draws a second level, so that later deletions and undos have to carry nested boards too.
    await store.saveBoard(id, `in${name}`, boardOf(`deep${name}`));
    await store.saveBoard(id, "root", { nodes: [...nodes, nodeOf(`after${name}`)], edges: [] });
  }
}

describe("a blueprint's slug", () => {
  it("is set only once, and loses no change that is made at the same time", async () => {
    // The first two calls share the queue for slugs, and the other two wait in the queue of this
    // blueprint. The save and the rename must both survive, although each rewrites the whole file.
    const [other, , saved] = await Promise.all([
      store.create("shop!", "/code/shop"),
      store.ensureSyncSlug(id),
      store.saveBoard(id, "root", boardOf("a")),
      store.rename(id, "Store"),
    ]);
    expect(saved.boards.root).toEqual(boardOf("a"));
    expect(await store.get(id)).toMatchObject({ name: "Store", boards: { root: boardOf("a") } });
    const { syncSlug } = await store.ensureSyncSlug(id);
    const slugs = [syncSlug, (await store.ensureSyncSlug(other.id)).syncSlug];
    // If the slug was chosen before the rename, it is `shop` and the other blueprint gets
    // `shop-2`. If it was chosen after, it is `store` and `shop` is still free.
    expect(slugs.sort()).toEqual(syncSlug === "shop" ? ["shop", "shop-2"] : ["shop", "store"]);
  });
});

describe("the library", () => {
  it("accepts up to 100 blueprints, without counting unreadable ones", async () => {
    await writeFile(getBlueprintPath(crypto.randomUUID()), "{");
    // With the one from the setup, this makes 99 readable blueprints, so there is room for one
    // more. The two creations check and write in turn, so the second finds the library full.
    await Promise.all(range(98).map((at) => store.adopt(blueprintOf({ name: `Lab ${at}` }))));
    const results = await Promise.allSettled([store.create("A", "/a"), store.create("B", "/b")]);
    expect(results.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
    await expect(store.adopt(blueprintOf())).rejects.toThrow("Blueprint library is full (100 max)");
  });

  it("never overwrites an unreadable file, and logs it only once", async () => {
    const log = vi.spyOn(console, "error").mockReturnValue(undefined);
    const path = getBlueprintPath(id);
    // This is valid JSON but not a valid blueprint, so it fails the record's check and not the
    // parsing.
    const damaged = JSON.stringify({ id, name: "" });
    await writeFile(path, damaged);
    const sentence = `${path} exists but could not be read; refusing to overwrite it.`;
    await expect(store.adopt(blueprintOf({ id }))).rejects.toThrow(sentence);
    await expect(store.rename(id, "New")).rejects.toThrow(sentence);
    // The first read logs the failure and remembers the id, so the two lists after it stay silent.
    expect([await store.get(id), await store.list(), await store.list()]).toEqual([null, [], []]);
    expect(await readFile(path, "utf8")).toBe(damaged);
    expect(log.mock.calls).toEqual([[`[labs] ${sentence}`]]);
    log.mockRestore();
    // Removing doesn't read the file, so it also works on a damaged one. After it, the id is free
    // to adopt once.
    await store.remove(id);
    expect(await store.adopt(blueprintOf({ id }))).toEqual({ adopted: true });
    expect(await store.adopt(blueprintOf({ id }))).toEqual({ adopted: false });
  });

  it("finds nothing for an invalid id", async () => {
    // Puts a valid record where the id `../secret` would lead if it were used in a path, so only
    // the check of the id can make the lookup fail.
    await writeFile(join(getBlueprintPath(id), "../../secret.json"), JSON.stringify(blueprintOf()));
    expect(await store.get("../secret")).toBeNull();
    await expect(store.rename("../secret", "New")).rejects.toThrow("Design not found: ../secret");
  });
});

describe("proposals", () => {
  it("are limited to the latest 20, and stay in the queue if their board no longer exists", async () => {
    for (const at of range(21)) await store.propose(id, { ...proposalFor("gone"), note: `${at}` });
    const queue = (await store.get(id))?.proposals ?? [];
    // Of the notes 0 to 20, the oldest is dropped, which leaves 1 to 20.
    expect(queue.map(({ note }) => note)).toEqual(range(20).map((at) => `${at + 1}`));
    const first = queue[0]?.id ?? "";
    // Both calls throw inside the edit, before anything is written, so the queue stays the same.
    await expect(store.acceptProposal(id, first)).rejects.toThrow("Board not found: gone");
    await expect(store.acceptProposal(id, "none")).rejects.toThrow("Proposal not found");
    expect((await store.get(id))?.proposals).toEqual(queue);
  });

  it("can be undone in one step after they were accepted", async () => {
    const { proposal } = await store.propose(id, proposalFor("root"));
    const { applied, blueprint } = await store.acceptProposal(id, proposal.id);
    // Two nodes and the edge between them count as three changes, but they form a single step in
    // the history.
    expect(applied).toHaveLength(3);
    expect([blueprint.proposals, blueprint.boards.root?.nodes.length]).toEqual([[], 2]);
    expect((await store.undoBoard(id, "root")).blueprint.boards).toEqual({ root: boardOf("") });
  });
});

it("requires unique names for custom types, and keeps types that are in use", async () => {
  const look = { description: "", icon: "bolt", color: "sky", shape: "card", domain: "flow" } as const;
  const { customTypes } = await store.addCustomType(id, { ...look, name: " Bus " });
  const customTypeId = customTypes[0]?.id ?? "";
  expect(customTypes[0]?.name).toBe("Bus");
  await expect(store.addCustomType(id, { ...look, name: "BUS" })).rejects.toThrow(
    'A custom type named "BUS" already exists',
  );
  await store.saveBoard(id, "root", boardOf("a"));
  // The type is used one level below the root, so the check has to look at all boards. Node `a`
  // must be saved first, or this board would be unreachable.
  await store.saveBoard(id, "a", { nodes: [nodeOf("b", { type: "custom", customTypeId })], edges: [] });
  await expect(store.removeCustomType(id, customTypeId)).rejects.toMatchObject({ code: "CONFLICT" });
  await store.deleteBoard(id, "a");
  expect((await store.removeCustomType(id, customTypeId)).customTypes).toEqual([]);
});

function proposalFor(boardKey: string) {
  // `as const` keeps the type as the literal `queue` instead of any string.
  const node = { type: "queue", description: "" } as const;
  return {
    boardKey,
    note: "",
    addNodes: [
      { ...node, ref: "r1", name: "Jobs" },
      { ...node, ref: "r2", name: "Mails" },
    ],
    addEdges: [{ from: "r1", to: "r2", label: "", condition: "" }],
    removeNodeIds: [],
    removeEdgeIds: [],
    renames: [],
  };
}

function range(count: number): number[] {
  return Array.from({ length: count }, (_, at) => at);
}

function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    // The state stays between 0 and 2,147,483,647, so the result is at least 0 and below 1. Seed 7
    // first gives 1,282,168,116, or about 0.597, which picks index 3 of six.
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}
