/*
 * Checks two pure functions with tables of cases: the one that changes a single provider field,
 * and the one that words the studio's status.
 */
import { expect, it } from "vitest";
import { type ProviderChange, withProvider } from "./change-provider.js";
import { studioModeText } from "./studio-mode-text.js";

/**
 * Holds two providers and a separate `workflows` entry, so a change that loses unrelated settings
 * fails the comparison.
 */
const stored = {
  providers: { openai: { apiKey: "o" }, custom: { baseUrl: "http://b", apiKey: "c" } },
  workflows: { chat: { provider: "openai" as const } },
};

it.each<[ProviderChange, object]>([
  [{ provider: "anthropic", field: "apiKey", value: "a" }, { anthropic: { apiKey: "a" } }],
  [{ provider: "openai", field: "apiKey", value: "" }, { openai: {} }],
  [
    { provider: "custom", field: "baseUrl", value: "http://n" },
    { custom: { baseUrl: "http://n", apiKey: "c" } },
  ],
  [{ provider: "custom", field: "apiKey", value: "" }, { custom: { baseUrl: "http://b" } }],
])("%j changes one field of the providers", (change, changed) => {
  // Lays the expected provider over the stored ones, so the others must come back unchanged.
  // Clearing the `openai` key must leave `{}`, not an empty `apiKey`.
  expect(withProvider(stored, change)).toEqual({
    ...stored,
    providers: { ...stored.providers, ...changed },
  });
});

const version = { commit: "abc", tag: null, dirty: [], bundledAt: "", files: 1 };
const embedded = { url: "http://s", port: 1, version, roots: [{ dir: "/designs", kind: "dna" as const }] };
// The first row sets an override and a running studio together, which shows that the override
// wins.
it.each([
  [
    { override: "http://o", bundled: true, embedded },
    "Local studio at http://o (overrides the bundled one).",
  ],
  [
    { override: null, bundled: true, embedded },
    "Bundled studio on http://s (Fennick abc), listing 1 design root.",
  ],
  [
    { override: null, bundled: true, embedded: null },
    "A studio bundle is present but did not start; see the server log.",
  ],
  [{ override: null, bundled: false, embedded: null }, "No studio bundled in this build."],
])("describes the studio %j as %s", (status, text) => {
  expect(studioModeText(status)).toBe(text);
});
