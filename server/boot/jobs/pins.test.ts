/*
 * Checks that settings are filled in only where they are blank, by writing a `config.json` into
 * the sandbox and comparing it after the call. The address parser is also tested directly.
 */
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { git, makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { ownerAndName, pinDnaRepo, pinPagesProject } from "./pins.js";

let sandbox: Sandbox;
const configPath = () => join(sandbox.dataDir, "config.json");
const config = () => JSON.parse(readFileSync(configPath(), "utf8"));

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});

it.each([
  [
    "a gallery that relied on the old default",
    { enabled: true },
    { enabled: true, pagesProject: "kelvaro-designs" },
  ],
  ["a gallery of its own", { pagesProject: "gallery" }, { pagesProject: "gallery" }],
  ["no gallery", undefined, undefined],
  ["something else in its place", ["a"], ["a"]],
])("pinPagesProject handles %s", async (_, showcase, expected) => {
  // `JSON.stringify` drops an undefined `showcase`, so that case has no such key before or after.
  writeFileSync(configPath(), JSON.stringify({ port: 1, showcase }));
  await pinPagesProject();
  expect(config()).toEqual({ port: 1, ...(expected && { showcase: expected }) });
});

it("pinDnaRepo reads the repository's name from its clone, only once", async () => {
  const clone = await makeRepo({ sandbox, at: join(sandbox.dataDir, "dna-git") });
  // This remote comes before `origin` in git's settings, so taking the first `url` would give
  // `other/one`.
  await git(clone, "remote", "add", "backup", "https://host.test/other/one.git");
  await git(clone, "remote", "add", "origin", "git@host.test:team/designs.git");
  await git(clone, "config", "branch.main.remote", "origin");
  // A string of spaces counts as blank.
  writeFileSync(configPath(), JSON.stringify({ dnaRepo: " " }));
  await pinDnaRepo();
  expect(config()).toEqual({ dnaRepo: "team/designs" });
  // A file replaced by a new one would normally get another inode, so an equal number shows that
  // the second call didn't replace it.
  const { ino } = statSync(configPath());
  await pinDnaRepo();
  expect(statSync(configPath()).ino).toBe(ino);
});

// The first form isn't a URL and is matched by a pattern; the next two are parsed as URLs.
// `team/sub/designs` has three parts instead of two, and a plain path is neither form, so both
// give null.
it.each([
  ["git@host.test:team/designs.git", "team/designs"],
  ["https://host.test/team/designs.git/", "team/designs"],
  ["ssh://git@host.test:22/team/designs", "team/designs"],
  ["https://host.test/team/sub/designs", null],
  ["/srv/git/designs", null],
  ["", null],
])("ownerAndName parses %j", (address, expected) => {
  expect(ownerAndName(address)).toBe(expected);
});
