/*
 * Tests the plain functions behind the chips: what a form sends, how kept content is fitted to a
 * changed chip, which results, targets and favourites come out, and which state a preview is in.
 * Nothing is rendered and no server is called. Small factories supply defaults, so that each case
 * names only the fields it is about.
 */
import { expect, it } from "vitest";
import { type ChipInput, type ChipSkill, routeCatalogGroups } from "./chip-routes.js";
import { favouriteChipIds, toggleFavourite } from "./favourites.js";
import {
  defaultResultChoice,
  emptyForm,
  fittedForm,
  inputValueForRun,
  isFilled,
  withFormat,
} from "./form-values.js";
import { type ChipPreview, chipPreviewState, minutesText } from "./preview-state.js";

/**
 * The id is "a" unless a case changes it, so the forms below hold their values and files under
 * "a".
 */
const input = (type: string, more: Partial<ChipInput> = {}): ChipInput => ({
  id: "a",
  label: "A",
  type,
  ...more,
});

it.each([
  ["text", "  hello ", "hello"],
  ["text", " ", undefined],
  ["number", " 12 ", 12],
  ["multichoice", [], undefined],
  ["multichoice", ["x"], ["x"]],
  ["daterange", { choice: "last-7-days", from: "", to: "" }, { preset: "last-7-days" }],
  ["daterange", { choice: "custom", from: "2026-01-01", to: "" }, undefined],
  [
    "daterange",
    { choice: "custom", from: "2026-01-01", to: "2026-01-02" },
    { from: "2026-01-01", to: "2026-01-02" },
  ],
])("sends the %s %j as %j", (type, value, sent) => {
  // An input that converts to undefined is left out of the run. This covers blank text, an empty
  // selection and a custom range without an end. A preset loses its unused dates.
  expect(inputValueForRun({ type }, value)).toEqual(sent);
});

it("fills a new form with the chip's defaults, and finds missing inputs", () => {
  const inputs = [
    input("multichoice", { default: ["x"] }),
    input("daterange", { id: "b", default: "last-7-days" }),
  ];
  const form = emptyForm(inputs, null);
  expect(form.values).toEqual({ a: ["x"], b: { choice: "last-7-days", from: "", to: "" } });
  // The form does have a value under "a", namely ["x"], but a file input counts as filled only
  // through `files`.
  expect(isFilled(input("file"), form)).toBe(false);
  expect(isFilled(input("file"), { ...form, files: { a: new File([], "a.txt") } })).toBe(true);
});

it("keeps the content that a newer version of the chip still asks for", () => {
  const file = new File([], "a.txt");
  const kept = {
    values: { a: "Ada", b: "warm", c: ["x"], gone: "1" },
    ...{ files: { brief: file, gone: file }, note: "Soon", request: "" },
    result: { format: "pdf", destination: "app" } as const,
  };
  const inputs = [
    input("text"),
    input("choice", { id: "b", options: ["dry"], default: "dry" }),
    input("text", { id: "c" }),
    input("file", { id: "brief" }),
  ];
  // "Ada" still fits. "warm" is no longer an option, so b gets its default "dry". c held a list
  // but is a text now, so it becomes blank. "gone" disappears from the values and the files. "pdf"
  // isn't offered here, so the format becomes "page".
  expect(fittedForm(kept, inputs, { formats: ["page"], destinations: ["app"] })).toEqual({
    values: { a: "Ada", b: "dry", c: "", brief: "" },
    ...{ files: { brief: file }, note: "Soon", request: "" },
    result: { format: "page", destination: "app" },
  });
  // toBe compares identity: a choice that is still offered has to come back as the same object,
  // not as a copy.
  expect(fittedForm(kept, inputs, { formats: ["page", "pdf"], destinations: ["app"] }).result).toBe(
    kept.result,
  );
});

it("offers only results that have a destination", () => {
  const all = ["app", "google-drive", "gmail-draft"];
  expect(defaultResultChoice({ formats: ["google-slides"], destinations: all })).toBeNull();
  expect(defaultResultChoice({ formats: ["pdf"], destinations: ["google-drive"] })).toBeNull();
  const offer = { formats: ["page", "google-doc"], destinations: ["gmail-draft", ...all] };
  // "app" isn't kept for the new format. The choice moves to "gmail-draft", which stands first in
  // the offer.
  expect(withFormat(offer, { format: "page", destination: "app" }, "google-doc")).toEqual({
    format: "google-doc",
    destination: "gmail-draft",
  });
  expect(withFormat(offer, { format: "page", destination: "gmail-draft" }, "google-doc")?.destination).toBe(
    "gmail-draft",
  );
});

it("opens a chip's own screen or its run, and leaves out chips that nothing can run", () => {
  const skill = (id: string, hasSkill = false): ChipSkill => ({
    ...{ id, label: id, description: "", sampleSummary: "", hasSkill, inputs: [], result: null },
  });
  const groups = [
    { id: "seo", label: "", skills: [skill("marketing-plan"), skill("constructor"), skill("mine", true)] },
    { id: "cro", label: "", skills: [skill("redirects")] },
  ];
  // Only "plan-wizard" exists, so "marketing-plan" opens a screen, while "redirects" drops out and
  // takes its group "cro" along. "constructor" must not match an inherited property, and has no
  // skill to run. "mine" has one, so it becomes an agent.
  const routed = routeCatalogGroups(groups, (view) => view === "plan-wizard");
  expect(routed.map(({ id, chips }) => [id, chips.map(({ target }) => target.kind)])).toEqual([
    ["seo", ["screen", "agent"]],
  ]);
});

it("keeps at most six favourites", () => {
  // A stored value that isn't a list gives the six defaults, whereas an empty list is respected as
  // a choice.
  expect(favouriteChipIds("text")).toHaveLength(6);
  expect(favouriteChipIds([1, "a"])).toEqual(["a"]);
  expect(favouriteChipIds([])).toEqual([]);
  const six = ["a", "b", "c", "d", "e", "f"];
  // Adding a seventh gives null, but a chip that is already among the six can still be taken out.
  expect([toggleFavourite(six, "g"), toggleFavourite(six, "a")]).toEqual([null, six.slice(1)]);
});

const preview = (change: Partial<ChipPreview>): ChipPreview => ({
  ...{ own: null, sample: null, reviewSample: null, canMake: false },
  ...change,
});

// A ready preview is "yours" until it is stale. A failed one shows as "failed" if another can be
// made, and gives way to the review's example in the case where none can.
it.each([
  [undefined, "empty"],
  [preview({ own: { status: "ready", stale: true } }), "previous"],
  [preview({ own: { status: "ready", stale: false } }), "yours"],
  [preview({ own: { status: "making", stale: false }, canMake: true }), "making"],
  [preview({ own: { status: "failed", stale: false }, canMake: true }), "failed"],
  [preview({ own: { status: "failed", stale: false }, reviewSample: { seconds: 20 } }), "example"],
  [preview({ canMake: true, reviewSample: { seconds: 20 } }), "offer"],
  [preview({}), "empty"],
])("shows the preview %j as %s", (given, state) => {
  expect(chipPreviewState(given)).toBe(state);
});

it("counts short runs as a minute", () => {
  // 90 seconds are one and a half minutes and come out as 2. The unit is singular for 1 only.
  expect([20, 90, 600].map(minutesText)).toEqual(["1 minute", "2 minutes", "10 minutes"]);
});
