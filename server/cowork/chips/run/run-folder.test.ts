/*
 * Checks what ends up on disk when a run folder is filled: how far a failed skill gets, and when
 * the brand folder exists. Both tests use a fixed run id and the real file system inside a
 * sandbox.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { NEUTRAL_BRAND } from "../../../../common/org-brand.js";
import { openSandbox } from "../../../../test/bench/index.js";
import { setCurrentBrand } from "../../../store/brand/current-brand.js";
import { chipRunDir, materializeChipSkills, writeBrandFolder } from "./run-folder.js";

beforeEach(() => {
  openSandbox({ apply: true });
});

it("stops writing a skill if one of its files can't be written", async () => {
  // "a" is written as a file, so "a/b" fails because it needs a folder of that name. The 50 files
  // after it would show up as "c" if writing went on or ran in parallel.
  const paths = ["a", "a/b", ...Array.from({ length: 50 }, (_, index) => `c/${index}`)];
  const versionFiles = async () => paths.map((path) => ({ path, content: "" }));
  const folder = chipRunDir("run");
  const chip = { id: "plan", version: 1, dependsOn: [] };
  await expect(materializeChipSkills({ versionFiles }, chip, folder)).rejects.toThrow();
  expect(readdirSync(join(folder, "skills/plan"))).toEqual(["a"]);
});

it("gives a run the organization's writing rules, and creates no folder if there are none", async () => {
  const folder = chipRunDir("run");
  expect(await writeBrandFolder(folder)).toBeNull();
  const voice = { tone: "Warm.", bannedWords: [], bannedPhrases: [], rules: [] };
  setCurrentBrand({ ...NEUTRAL_BRAND, voice });
  try {
    expect(await writeBrandFolder(folder)).toBe(join(folder, "brand"));
  } finally {
    // The brand is shared state, so it is put back even if the expectation fails.
    setCurrentBrand(NEUTRAL_BRAND);
  }
  const text =
    "# Writing rules\n\nThe organization's writing rules. They still hold on client work:\n- Tone: Warm.\n";
  expect(readFileSync(join(folder, "brand/voice.md"), "utf8")).toBe(text);
});
