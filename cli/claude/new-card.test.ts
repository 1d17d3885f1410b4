/*
 * Checks how buildNewCardInput turns card defaults and the command's values into a new card. Each
 * case lays its own fields over one shared input. The table compares only the fields it names, so
 * the second test checks separately that some fields are absent.
 */
import { expect, it } from "vitest";
import { builtinCardDefaults } from "../../common/card-defaults.js";
import { buildNewCardInput } from "./new-card.js";

/**
 * The built-in defaults plan first. Without this override, each prompt below would begin with the
 * planning text.
 */
const defaults = { ...builtinCardDefaults, planMode: false };
const input = { slug: "site", name: "Fix tax", defaults, branch: "next" };

it.each([
  ["the current branch of one repository", {}, { isolation: "direct", baseRef: "next", prompt: "Fix tax" }],
  ["the chosen base", { defaults: { ...defaults, baseRef: "v2" } }, { isolation: "direct", baseRef: "v2" }],
  ["several repositories", { repos: ["api"] }, { isolation: "worktree", baseRef: "main", repos: ["api"] }],
  [
    "a plan first",
    { prompt: "Read the tests", defaults: builtinCardDefaults },
    {
      prompt:
        "Plan first before implementing. Think through the approach step by step, then execute.\n\nRead the tests",
    },
  ],
])("creates a card for %s", (_, more, expected) => {
  // The merge is shallow, so a case that sets defaults replaces the whole object.
  expect(buildNewCardInput({ ...input, ...more })).toMatchObject({
    ...{
      slug: "site",
      title: "Fix tax",
      columnId: "backlog",
      agent: "claude",
      effort: "high",
      dangerouslySkipPermissions: true,
    },
    ...expected,
  });
});

it("leaves out an unknown effort and an empty model", () => {
  // "extreme" fails effortSchema and "" is falsy, so neither spread adds a key.
  const card = buildNewCardInput({ ...input, defaults: { ...defaults, effort: "extreme", model: "" } });
  expect(card).not.toHaveProperty("effort");
  expect(card).not.toHaveProperty("model");
});
