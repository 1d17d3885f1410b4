/*
 * Checks how paths follow from environment variables, which names from outside are refused, and
 * how version stamps are read. The path functions read the environment on each call, so a test can
 * set variables after the import. They are reset after each test.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { fileSandbox } from "../../test/bench/index.js";
import {
  getBlueprintPath,
  getBundledEmailDir,
  getBundledHarnessVersion,
  getBundledStudioVersion,
  getCardAssetsDir,
  getDataDir,
  getDefaultWorktreeDir,
  getFocusMcpConfigPath,
  getFocusSessionPath,
  getProjectDir,
} from "./paths.js";

afterEach(() => {
  vi.unstubAllEnvs();
});

const { home } = fileSandbox();

it.each([
  ["the present variable", { PLENARA: "/a", ORVELLO: "/b" }, "/a"],
  ["that of an earlier name", { PLENARA: undefined, ORVELLO: "/b" }, "/b"],
  ["the home folder, when an empty variable says nothing", { PLENARA: "", ORVELLO: "" }, null],
])("chooses the folders of data and worktrees by %s", (_, variables, expected) => {
  for (const [name, value] of Object.entries(variables)) {
    vi.stubEnv(`${name}_DATA_DIR`, value);
    // `&&` passes an undefined or empty value on unchanged. Otherwise the variable would be set to
    // "undefined/trees" or "/trees".
    vi.stubEnv(`${name}_WORKTREE_DIR`, value && `${value}/trees`);
  }
  expect(getDataDir()).toBe(expected ?? join(home, ".plenara"));
  expect(getDefaultWorktreeDir()).toBe(expected ? `${expected}/trees` : join(home, ".plenara", "worktrees"));
});

it("keeps worktrees in the home folder if only the data moves", () => {
  vi.stubEnv("PLENARA_WORKTREE_DIR", undefined);
  vi.stubEnv("PLENARA_DATA_DIR", "/a");
  // The default is built from the home folder and not from `getDataDir`, so `/a` has no effect on
  // it.
  expect(getDefaultWorktreeDir()).toBe(join(home, ".plenara", "worktrees"));
});

describe("names from outside", () => {
  it.each(["", ".", "..", "a/b", "a\\b", "a\0b", "a\nb"])("refuses %j as a name in a path", (word) => {
    expect(() => getProjectDir(word)).toThrow("Invalid project");
    expect(() => getCardAssetsDir("site", word)).toThrow("Invalid card id");
    expect(() => getBlueprintPath(word)).toThrow("Invalid blueprint id");
    expect(() => getFocusSessionPath(word)).toThrow("Invalid session id");
  });

  it("accepts session ids with at most 64 letters, digits and dashes", () => {
    // Four characters repeated 16 times are exactly the 64 that are allowed. One more letter makes
    // 65.
    const longest = "a-Z9".repeat(16);
    expect(getFocusMcpConfigPath(longest)).toMatch(`/mcp-overrides/__focus__${longest}.json`);
    for (const id of [`${longest}a`, "a_b"])
      expect(() => getFocusSessionPath(id)).toThrow("Invalid session id");
  });
});

describe("versions of what ships with Plenara", () => {
  // Created once for the whole block. Each case writes its stamp over the previous one.
  const folder = mkdtempSync(join(fileSandbox().root, "shipped-"));
  // A string is written as it is, so that "{" gives a stamp that can't be parsed.
  const stamp = (name: string, content: unknown) =>
    writeFileSync(join(folder, name), typeof content === "string" ? content : JSON.stringify(content));

  // A missing `tag` or `syncedAt` is replaced by null or an empty text, but without `skillCount`
  // the whole result is null. A count of 0 is valid, so the check must be for the type.
  it.each([
    [
      { commit: "c", skillCount: 3 },
      { tag: null, commit: "c", syncedAt: "", skillCount: 3 },
    ],
    [
      { commit: "c", tag: "v1", syncedAt: "now", skillCount: 0 },
      { tag: "v1", syncedAt: "now" },
    ],
    [{ commit: "c" }, null],
    ["{", null],
  ])("reads the harness's version from %j", (content, expected) => {
    vi.stubEnv("PLENARA_HARNESS_DIR", folder);
    stamp(".harness-version", content);
    if (expected) expect(getBundledHarnessVersion()).toMatchObject(expected);
    else expect(getBundledHarnessVersion()).toBeNull();
    // The e-mail folder is next to the harness folder, not in it.
    expect(getBundledEmailDir()).toBe(join(folder, "..", "email"));
  });

  // Only `files` is required: the first stamp has no commit and still counts, the second has one
  // and doesn't. The 1 in `dirty` is dropped because it isn't a string.
  it.each([
    [
      { files: 2, dirty: ["a", 1] },
      { commit: null, tag: null, dirty: ["a"], bundledAt: "", files: 2 },
    ],
    [{ commit: "c", dirty: "a" }, null],
  ])("reads the studio's version from %j", (content, expected) => {
    stamp(".studio-version", content);
    expect(getBundledStudioVersion(folder)).toEqual(expected);
  });
});
