import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { git, makeRepo } from "../../../../test/bench/index.js";
import { writeFiles } from "../trust.fixture.js";
import { listFromIndex } from "./read-index.js";

const HOOK = "hooks/größe";

/** With names of all lengths, since these decide where an entry ends. */
async function repoWith(run: string[] = []): Promise<string> {
  const names = Array.from({ length: 20 }, (_, length) => `a${"x".repeat(length)}`);
  const files = Object.fromEntries(
    [HOOK, `long/${"n".repeat(200)}/${"m".repeat(200)}`, ...names].map((name) => [name, name]),
  );
  const repo = await makeRepo({ files });
  for (const inner of ["lib", "z/tool"]) await makeRepo({ at: join(repo, inner) });
  await git(repo, "-c", "advice.addEmbeddedRepo=false", "add", "lib", "z/tool");
  for (const command of run) await git(repo, ...command.split(" "));
  return repo;
}

const read = async (repo: string) => listFromIndex(await readFile(join(repo, ".git/index")), [HOOK]);

describe("listFromIndex", () => {
  it.each<[string, string[]]>([
    ["as git writes it", []],
    ["with a file that is only announced", ["rm --cached --quiet a", "add --intent-to-add a"]],
    ["without extensions", ["read-tree --empty", "reset --quiet"]],
  ])("says the same as git about submodules and single files: %s", async (_, run) => {
    const repo = await repoWith(run);
    const lines = (await git(repo, "ls-files", "-s", "-z")).split("\0");
    const wanted = lines.filter((line) => line.startsWith("160000 ") || line.endsWith(`\t${HOOK}`));
    expect(await read(repo)).toBe(wanted.map((line) => `${line}\0`).join(""));
  });

  it.each<[string, string[]]>([
    ["compressed", ["update-index --index-version 4"]],
    ["split", ["update-index --split-index"]],
  ])("leaves an index to git that is %s", async (_, run) => {
    expect(await read(await repoWith(run))).toBeNull();
  });

  it("leaves an index to git that has other hashes, or is damaged", async () => {
    const repo = await makeRepo({ files: {} });
    await git(repo, "init", "--quiet", "--object-format=sha256", "other");
    const other = join(repo, "other");
    await writeFiles(other, { a: "a", b: "b" });
    await git(other, "add", "a", "b");
    expect(await read(other)).toBeNull();
    const whole = await readFile(join(await repoWith(), ".git/index"));
    for (const length of [0, 11, 40, 500, whole.length - 1]) {
      expect(listFromIndex(whole.subarray(0, length), [])).toBeNull();
    }
  });
});
