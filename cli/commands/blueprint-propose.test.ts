/*
 * Pins down how `blueprint propose` reads its options and finds its blueprint, down to the exact
 * error texts. Both functions return `ok: false` with an error for bad input instead of throwing,
 * so each test compares a whole result and needs no server.
 */
import { describe, expect, it } from "vitest";
import { parseProposeArgs, resolveBlueprintRef } from "./blueprint-propose.js";

/**
 * Fills in the blueprint, which these cases don't vary, so that each shows only the options it is
 * about.
 */
const parse = (options: object) => parseProposeArgs({ blueprint: "shop", ...options });

describe("parseProposeArgs", () => {
  // Outer spaces are trimmed, and only the first separator splits: `a=b=c` renames `a` to `b=c`,
  // and the link's label keeps its second colon. The note of 280 characters and the name of 80 sit
  // exactly on their limits.
  it("reads options as agents write them", () => {
    expect(
      parse({
        ...{ board: " billing ", note: "n".repeat(280) },
        add: ["Service: Billing: new ", `queue:${"x".repeat(80)}`],
        link: ["r1->r2", " a -> b : sends : all "],
        ...{ remove: [" a "], removeEdge: ["e"], rename: ["a=b=c"] },
      }),
    ).toEqual({
      ok: true,
      proposal: {
        ...{ boardKey: "billing", note: "n".repeat(280) },
        addNodes: [
          { ref: "r1", type: "service", name: "Billing: new", description: "" },
          { ref: "r2", type: "queue", name: "x".repeat(80), description: "" },
        ],
        addEdges: [
          { from: "r1", to: "r2", label: "", condition: "" },
          { from: "a", to: "b", label: "sends : all", condition: "" },
        ],
        ...{ removeNodeIds: ["a"], removeEdgeIds: ["e"], renames: [{ nodeId: "a", name: "b=c" }] },
      },
    });
  });

  // One character over the limit that the test above still accepts.
  const long = "x".repeat(81);
  // `constructor` is an inherited property of plain objects, so its row fails if node types are
  // looked up by simple property access.
  it.each([
    [{}, "Nothing to propose. Pass at least one of --add, --link, --remove, --remove-edge or --rename."],
    [{ note: "n".repeat(281) }, "--note is 281 characters; the limit is 280."],
    [{ add: ["Billing"] }, 'Bad --add "Billing": expected type:Name (e.g. service:Billing Worker).'],
    [
      { add: ["constructor:A"] },
      'Bad --add "constructor:A": unknown node type "constructor". Try one of frontend, api, service, database, ' +
        "queue, table, worker (48 types available).",
    ],
    [{ add: ["api: "] }, 'Bad --add "api: ": the name after the colon is empty.'],
    [{ add: [`api:${long}`] }, `Bad --add "api:${long}": the name is 81 characters; the limit is 80.`],
    [{ link: ["a-b"] }, 'Bad --link "a-b": expected from->to[:label] (e.g. abc->r1:charges).'],
    [{ link: ["a->:b"] }, 'Bad --link "a->:b": both endpoints are required (from->to).'],
    [{ link: [`a->b:${long}`] }, `Bad --link "a->b:${long}": the label is 81 characters; the limit is 80.`],
    [{ remove: [" "] }, "Bad --remove: the node id is empty."],
    [{ removeEdge: [""] }, "Bad --remove-edge: the connection id is empty."],
    [{ rename: ["a"] }, 'Bad --rename "a": expected nodeId=New Name.'],
    [{ rename: ["a="] }, 'Bad --rename "a=": both a node id and a new name are required.'],
  ])("refuses %j", (options, error) => {
    expect(parse(options)).toEqual({ ok: false, error });
  });
});

describe("resolveBlueprintRef", () => {
  // Not in `known`, so its row shows that a full id is accepted without being listed, in either
  // case and with outer spaces.
  const id = "0123abcd-0000-9999-ffff-0123456789ab";
  const known = [
    { id: "1", name: "My Shop" },
    { id: "2", name: "Store" },
    { id: "3", name: "store!" },
  ];
  // Names are compared as slugs. `Store` and `store!` both become `store`, so `STORE` is ambiguous
  // and the error lists ids. The last error lists slugs, hence `store` twice.
  it.each([
    [` ${id.toUpperCase()} `, { ok: true, blueprintId: id }],
    ["my-shop", { ok: true, blueprintId: "1" }],
    ["STORE", { ok: false, error: '"STORE" matches 2 blueprints. Use the id: 2, 3' }],
    [
      "x",
      {
        ok: false,
        error: 'No blueprint "x" is linked to this directory. Available: my-shop, store, store',
      },
    ],
  ])("finds the blueprint for %j", (reference, result) => {
    expect(resolveBlueprintRef(known, reference)).toEqual(result);
  });

  it("reports that there is none", () => {
    const error = 'No blueprint "x" is linked to this directory, and none cover it.';
    expect(resolveBlueprintRef([], "x")).toEqual({ ok: false, error });
  });
});
