/*
 * Checks the pure helpers that a Lab's screens use to turn records into text and order: the path
 * to a board, the suggested group of node types, the lines that describe a proposal, and the
 * sorted list of blueprints. The inputs are small boards built from words, where each word becomes
 * a node id and its uppercase form the node's name. No server or page state is involved, so each
 * test stands alone.
 */
import { describe, expect, it } from "vitest";
import {
  blueprintProposalSchema,
  customNodeTypeSchema,
  type ProposalInput,
} from "../../../common/records/blueprint.js";
import { boardOf, edgeOf, nodeOf } from "../../../server/lab/blueprint.fixture.js";
import { groupBlueprints } from "./blueprint-groups.js";
import { allNodesById, breadcrumbPath, contextDomain } from "./board-path.js";
import { proposalLines } from "./proposal-lines.js";

describe("the path to a board", () => {
  // A board is stored under the id of the node it belongs to. `ledger` is a node on the `billing`
  // board, which gives Root, BILLING, LEDGER.
  const boards = {
    lost: boardOf("far"),
    root: boardOf("billing x"),
    billing: boardOf("ledger"),
    x: boardOf("x"),
  };
  const pathTo = (key: string, all = boards) =>
    breadcrumbPath(all, allNodesById(all), key).map(({ name }) => name);

  // Unknown keys fall back to the root. `constructor` is tested because every plain object
  // inherits a property of that name, which a careless lookup would take for a board.
  it.each([
    ["root", ["Root"]],
    ["nobody", ["Root"]],
    ["constructor", ["Root"]],
    ["ledger", ["Root", "BILLING", "LEDGER"]],
    ["far", ["Root", "LOST", "FAR"]],
  ])("leads to %s", (key, names) => {
    expect(pathTo(key, { ...boards, root: boardOf("billing lost") })).toEqual(names);
  });

  // The parents of `x` lead back to `x` forever, so the walk has to stop by itself. It ends after
  // five repetitions.
  it("ends for a board that contains its own node", () => {
    expect(pathTo("x", { ...boards, root: boardOf("billing") })).toEqual(["Root", ...Array(5).fill("X")]);
  });
});

it("suggests the group of types that suits the board", () => {
  const own = { name: "Bus", icon: "bolt", color: "sky", shape: "card" } as const;
  const types = [customNodeTypeSchema.parse({ ...own, id: "bus", domain: "flow" })];
  const inside = (changes: Parameters<typeof nodeOf>[1]) =>
    contextDomain({ root: { nodes: [nodeOf("n", changes)], edges: [] } }, "n", types);
  // No node has the id "root", so there is no type to judge by and the result is "system".
  expect(contextDomain({ root: boardOf("root") }, "root", types)).toBe("system");
  expect([inside({ type: "database" }), inside({ type: "queue" }), inside({ type: "page" })]).toEqual([
    ...["data", "messaging", "frontend"],
  ]);
  expect([inside({ type: "external" }), inside({ type: "custom", customTypeId: "bus" })]).toEqual([
    ...["system", "flow"],
  ]);
  // A node can outlive its custom type. An unknown type id gives the default instead of an error.
  expect(inside({ type: "custom", customTypeId: "gone" })).toBe("system");
});

describe("describing a proposal", () => {
  const board = { ...boardOf("a b"), edges: [edgeOf("a", "b")] };
  const say = (changes: Partial<ProposalInput>) =>
    proposalLines(
      blueprintProposalSchema.parse({ id: "p", createdAt: "now", boardKey: "root", ...changes }),
      board,
    );

  // New nodes are found by their `ref`, so `r1` appears as "Lost". Existing nodes keep their
  // current name in later lines: "B", although the same proposal renames it.
  it("names what exists, and marks what is already gone", () => {
    expect(
      say({
        removeNodeIds: ["a", "x"],
        removeEdgeIds: ["a-b", "y"],
        renames: [
          { nodeId: "b", name: "Bee" },
          { nodeId: "x", name: "Ex" },
        ],
        addNodes: [{ ref: "r1", type: "deadletter", name: "Lost", description: "" }],
        addEdges: [
          { from: "b", to: "r1", label: "fails", condition: "" },
          { from: "r1", to: "x", label: "", condition: "" },
        ],
      }),
    ).toEqual([
      'Remove "A"',
      "Remove x (already gone)",
      'Remove connection "A" → "B"',
      "Remove connection y (already gone)",
      'Rename "B" to "Bee"',
      'Rename x to "Ex" (already gone)',
      'Add Dead Letter "Lost"',
      'Connect "B" → "Lost" (fails)',
      'Connect "Lost" → x (already gone)',
    ]);
  });

  it("says so if nothing would change", () => {
    expect(say({})).toEqual(["No changes"]);
  });
});

it("lists blueprints by folder, those that changed last first", () => {
  // The words are name, folder and time of change. Folder /a comes first because of its newest
  // row, 3, although it also has the oldest but one.
  const rows = ["shop /a 1", "Blog /b 2", "store /a 3", "Docs /c 0"].map((words) => {
    const [name = "", linkedDir = "", updatedAt = ""] = words.split(" ");
    return { name, linkedDir, updatedAt };
  });
  const names = (search: string, folder = "") =>
    groupBlueprints(rows, { search, folder }).map((group) => [
      group.folder,
      ...group.rows.map(({ name }) => name),
    ]);
  expect(names("")).toEqual([
    ["/a", "store", "shop"],
    ["/b", "Blog"],
    ["/c", "Docs"],
  ]);
  // The search ignores case and outer spaces, and looks at names and folders. With a folder
  // chosen, both conditions must hold, so "shop" in /b finds nothing.
  expect([names(" /A "), names("blog"), names("", "/c"), names("shop", "/b")]).toEqual([
    [["/a", "store", "shop"]],
    [["/b", "Blog"]],
    [["/c", "Docs"]],
    [],
  ]);
});
