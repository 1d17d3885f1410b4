/*
 * Checks how looks are drawn, compared and remembered, mostly through `choosePresentationDna` with
 * its real history file in a fresh sandbox. Fixed expected values guard the hash, the generator
 * and the order of the draws. The other tests run several choices at once or prepare the history
 * file, and then compare the returned looks with what was stored.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { beforeEach, expect, it } from "vitest";
import type { PresentationChoices } from "../../../../common/cowork/plans/presentation.js";
import { openSandbox } from "../../../../test/bench/index.js";
import { getPresentationLooksPath } from "../../../store/paths.js";
import { choosePresentationDna } from "./choose-look.js";
import { dnaDistance, mulberry32, pickPresentationDna, seedOf } from "./draw-look.js";

const choices: PresentationChoices = {
  mood: "editorial",
  format: "scroll",
  dynamism: "full",
  depth: "full",
};

// `void` drops the sandbox, because Vitest would treat a returned function as a cleanup step.
beforeEach(() => void openSandbox({ apply: true }));

const history = () => JSON.parse(readFileSync(getPresentationLooksPath(), "utf8"));

it("picks the same look for the same key on every machine", async () => {
  expect(seedOf("abc")).toBe(50696745);
  const random = mulberry32(50696745);
  const fractions = [random(), random(), random()].map((fraction) => fraction.toFixed(10));
  expect(fractions).toEqual(["0.8397557286", "0.3706473350", "0.2002363349"]);
  const first = await choosePresentationDna("abc", choices);
  expect(first).toEqual({
    typePairing: "warm-serif",
    palette: "forest-cream",
    colorMode: "light-led",
    layoutSystem: "asymmetric-split",
    motionStyle: "fade-up",
    parallax: true,
    counters: true,
    heroTreatment: "typographic-hero",
    personaTreatment: "cards",
    budgetViz: "stacked",
    timelineViz: "horizontal-track",
    narrativeArc: "outcomes-first",
    mutations: ["mono-ticker-labels", "rotated-section-index"],
  });
  // With an empty history the first candidate wins at once, and its key is `abc#0`.
  expect(pickPresentationDna("abc#0", { ...choices, dynamism: "imagery" })).toEqual({
    ...first,
    parallax: false,
    counters: false,
  });
  expect(dnaDistance(first, { ...first, mutations: first.mutations.toReversed() })).toBe(0);
});

it("gives each build its own look, even if several run at the same time", async () => {
  // All three use the same key, so they can only differ if each one sees the looks that were
  // stored before it.
  const looks = await Promise.all([1, 2, 3].map(() => choosePresentationDna("abc", choices)));
  expect(history()).toEqual(looks);
  const [one, two, three] = looks;
  if (!one || !two || !three) throw new Error("missing");
  for (const [left, right] of [
    [one, two],
    [one, three],
    [two, three],
  ] as const) {
    expect(dnaDistance(left, right)).toBeGreaterThanOrEqual(4);
  }
});

it("takes the first of those that differ most if no look is new enough", async () => {
  // These are the same 16 candidates that the choice goes through, in the same order.
  const drawn = Array.from({ length: 16 }, (_, attempt) => pickPresentationDna(`abc#${attempt}`, choices));
  mkdirSync(dirname(getPresentationLooksPath()), { recursive: true });
  // The fifth and the ninth look differ in two traits, the others in none.
  const near = drawn.map((dna, index) =>
    index === 4 || index === 8 ? { ...dna, personaTreatment: "x", budgetViz: "x" } : dna,
  );
  writeFileSync(getPresentationLooksPath(), JSON.stringify(near));
  // Unchanged looks have distance 0 to their stored copies, and the two changed ones have 2. That
  // is below 4, so all 16 are tried. The ninth only equals the fifth and doesn't replace it.
  expect(await choosePresentationDna("abc", choices)).toEqual(drawn[4]);
  expect(history()).toHaveLength(17);
});

// The first text isn't valid JSON. The second is, but it isn't a list.
it.each(["[{", "{}"])("puts an unreadable history (%s) aside and still picks looks", async (text) => {
  const path = getPresentationLooksPath();
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  const looks = await Promise.all([1, 2].map(() => choosePresentationDna("abc", choices)));
  expect(history()).toEqual(looks);
  const aside = readdirSync(dirname(path)).filter((name) => name.includes("unreadable"));
  // Only the first call finds the unreadable file. The second already reads the new history.
  expect(aside).toHaveLength(1);
});
