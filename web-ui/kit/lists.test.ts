import { describe, expect, it } from "vitest";
import { nextRow } from "./move-between-rows.js";
import { type FloatingPreference, placeFloating } from "./place-floating.js";
import { filterOptions, optionForEnter, summarizeChoice } from "./select-options.js";

const options = [
  { value: "a", label: "Alpha", secondary: "first" },
  { value: "b", label: "Beta" },
  { value: "c", label: "Gamma", secondary: "FIRST again" },
];

describe("options", () => {
  it("are found by label or secondary text", () => {
    const find = (query: string) => filterOptions(options, query).map(({ value }) => value);
    expect([find("  "), find(" BETA "), find("first"), find("x")]).toEqual([
      ["a", "b", "c"],
      ["b"],
      ["a", "c"],
      [],
    ]);
  });

  it("are selected by Enter if only one is left, or if the whole label was typed", () => {
    const branches = ["fix/login", "main", "origin/main"];
    const select = (query: string) =>
      optionForEnter(
        branches.filter((name) => name.includes(query)),
        (name) => name,
        query,
      );
    expect(["log", "main", "ma", "z"].map(select)).toEqual(["fix/login", "main", undefined, undefined]);
  });

  it("are summarized in the order of the list", () => {
    const sum = (...values: string[]) => summarizeChoice(options, values);
    expect([sum(), sum("b"), sum("c", "a"), sum("c", "b", "a")]).toEqual([
      "",
      "Beta",
      "Alpha, Gamma",
      "Alpha +2 more",
    ]);
  });
});

describe("nextRow", () => {
  it.each([
    ["ArrowDown", -1, 0],
    ["ArrowDown", 2, 0],
    ["ArrowUp", -1, 2],
    ["ArrowUp", 0, 2],
    ["End", 0, 2],
    ["a", 0, null],
  ])("handles %s from row %i", (key, at, next) => {
    expect(nextRow(key, at, 3)).toBe(next);
    expect(nextRow(key, at, 0)).toBeNull();
  });
});

describe("placeFloating", () => {
  const view = { width: 1000, height: 800 };
  const preferred: FloatingPreference = { align: "stretch", placement: "below", height: 288, width: 200 };
  const at = (top: number, left = 100) => ({ left, right: left + 300, top, bottom: top + 34 });

  it.each([
    ["below with room", at(100), preferred, { left: 100, width: 300, top: 138 }],
    ["above near the bottom", at(700), preferred, { left: 100, width: 300, bottom: 104 }],
    ["below when there is even less room above", at(200), { ...preferred, height: 700 }, { top: 238 }],
    ["at the right edge", at(100), { ...preferred, align: "right" }, { left: 200, top: 138 }],
    ["inside the window", at(100, 900), { ...preferred, align: "left" }, { left: 792 }],
    ["below when asked for above without room", at(20), { ...preferred, placement: "above" }, { top: 58 }],
  ] as const)("places the panel %s", (_, trigger, asked, expected) => {
    expect(placeFloating(trigger, view, asked)).toMatchObject(expected);
  });
});
