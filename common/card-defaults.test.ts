/*
 * Checks how stored settings of differing age and quality become complete values: defaults for new
 * cards, labels for models, and task templates. Most cases feed in incomplete or damaged data and
 * compare the whole result.
 */
import { describe, expect, it } from "vitest";
import { builtinCardDefaults, mergeCardDefaults } from "./card-defaults.js";
import { claudeModelOptions, modelLabel } from "./claude-models.js";
import type { CardDefaults } from "./records/project.js";
import { normalizeTemplate } from "./task-template.js";

describe("mergeCardDefaults", () => {
  // Each row gives the project's settings, the machine's settings and only those fields that
  // should differ from the built-in defaults. An empty model and a switch set to false count as
  // choices and must survive, which is why the merge uses `??`.
  it.each<[string, CardDefaults | null, CardDefaults | undefined, CardDefaults]>([
    ["nothing stored", null, undefined, {}],
    ["an empty model", null, { model: "" }, { model: "" }],
    [
      "a project's branch alone",
      { baseRef: "develop" },
      { effort: "low" },
      { baseRef: "develop", effort: "low" },
    ],
    ["a switch turned off", { planMode: false }, { planMode: true }, { planMode: false }],
    ["fields that no form has", { agent: "x" }, { surplus: 1 }, {}],
  ])("adds the missing defaults to %s", (_, project, global, changed) => {
    // The strict comparison also fails on surplus keys, so "agent" and "surplus" must not be
    // copied.
    expect(mergeCardDefaults(project, global)).toStrictEqual({ ...builtinCardDefaults, ...changed });
  });
});

// An empty and a missing model both mean the start without a flag. An unknown name is its own
// label.
it.each([
  ["claude-opus-4-8", "Opus 4.8"],
  ["llama-local", "llama-local"],
  ["", "CLI default (no --model flag)"],
  [undefined, "CLI default (no --model flag)"],
])("labels the model %j as %j", (model, label) => expect(modelLabel(model)).toBe(label));

it("starts new cards with a model that can be chosen", () => {
  // Fails if the default model is changed or removed from the list on one side only.
  expect(claudeModelOptions.map(({ value }) => value)).toContain(builtinCardDefaults.model);
});

describe("normalizeTemplate", () => {
  // What remains when everything optional is missing. It has no `group` or `options` key at all.
  const plain = { id: "a", name: "", prompt: "", skills: [] };

  // The older form kept switches beside the name. They move into `options`, except for values of
  // the wrong type such as "yes". If `options` exists, the old switches are ignored.
  it.each([
    [
      "the older form",
      { id: 5, name: "QA", prompt: "Look", planMode: true, autoCommit: "yes" },
      { id: "5", name: "QA", prompt: "Look", options: { planMode: true }, skills: [] },
    ],
    [
      "options beside old ones",
      { id: "a", options: { model: "opus" }, planMode: true, skills: ["x"] },
      { ...plain, options: { model: "opus" }, skills: ["x"] },
    ],
    ["no group", { id: "a", group: null, skills: "x", options: null }, plain],
    ["an empty group", { id: "a", group: "" }, plain],
    ["damaged options", { id: "a", options: { model: 5 } }, plain],
    ["no template at all", null, { ...plain, id: "" }],
  ])("reads %s", (_, stored, template) => {
    expect(normalizeTemplate(stored)).toStrictEqual(template);
  });
});
