import { expect, it } from "vitest";
import { designOutputDir } from "../../../common/designs/slugs.js";
import { designCloseRefusal } from "./design-gate.js";

const dnaSyncFailure = { code: "no-gh", reason: "", at: "" };

it.each([
  [{}, null],
  [{ previewUrl: "https://x", dnaRepoPath: "clients/a/b" }, null],
  [{ previewUrl: "https://x", dnaRepoUrl: "https://github.com/a/b/tree/c" }, null],
  [{ previewUrl: "https://x" }, /^This design is not in the shared repo yet/],
  [{ previewUrl: "https://x", dnaSyncFailure }, /^This design is queued to sync/],
  [{ dnaSyncFailure: { ...dnaSyncFailure, code: "live-site" } }, /^The live site does not have what/],
])("checks whether a card with %j can be closed", (card, refusal) => {
  const sentence = designCloseRefusal(card);
  if (refusal) expect(sentence).toMatch(refusal);
  else expect(sentence).toBeNull();
});

it.each([
  ["acme-home", "output/acme-home"],
  ["../acme", "output"],
  ["a--b", "output"],
  [null, "output"],
])("maps the design %s to the folder %s", (slug, folder) => {
  expect(designOutputDir(slug)).toBe(folder);
});
