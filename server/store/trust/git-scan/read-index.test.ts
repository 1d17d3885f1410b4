import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { git, makeRepo } from "../../../../test/bench/index.js";
import { runProcess } from "../../../lib/process/run-process.js";
import { writeFiles } from "../trust.fixture.js";
import { listFromIndex } from "./read-index.js";

const HOOK = "hooks/größe";

/** Creates a repository with names of many lengths, because the length decides where an entry ends. */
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

function list(index: Buffer, paths: readonly string[]) {
  const read = async (into: Buffer, offset: number, length: number, from: number) => ({
    bytesRead: index.copy(into, offset, from, from + length),
    buffer: into,
  });
  return listFromIndex({ read } as Parameters<typeof listFromIndex>[0], index.length, paths);
}

const read = async (repo: string) => list(await readFile(join(repo, ".git/index")), [HOOK]);

async function linesOfGit(repo: string): Promise<string[]> {
  const lines = (await git(repo, "ls-files", "-s", "-z")).split("\0");
  return lines.filter((line) => line.startsWith("160000 ") || line.endsWith(`\t${HOOK}`));
}

describe("listFromIndex", () => {
  it.each<[string, string[]]>([
    ["as git writes it", []],
    ["with a file that is only announced", ["rm --cached --quiet a", "add --intent-to-add a"]],
    ["without extensions", ["read-tree --empty", "reset --quiet"]],
  ])("lists the same submodules and single files as git: %s", async (_, run) => {
    const repo = await repoWith(run);
    const wanted = await linesOfGit(repo);
    expect(await read(repo)).toBe(wanted.map((line) => `${line}\0`).join(""));
  });

  it("reads an index that doesn't fit into one part", async () => {
    const repo = await repoWith();
    // The names have many lengths, so that entries cross every border between parts.
    const name = (at: number) => `f${at}/${"x".repeat(1 + (at % 97))}`;
    const input = Array.from({ length: 9_000 }, (_, at) => {
      return `${at % 1_000 === 7 ? "160000" : "100644"} ${"a".repeat(40)}\t${name(at)}\n`;
    }).join("");
    await runProcess("git", ["update-index", "--index-info"], { cwd: repo, input });
    const wanted = await linesOfGit(repo);
    expect(wanted).toHaveLength(12);
    expect(await read(repo)).toBe(wanted.map((line) => `${line}\0`).join(""));
  });

  it.each<[string, string[]]>([
    ["compressed", ["update-index --index-version 4"]],
    ["split", ["update-index --split-index"]],
  ])("leaves an index to git if it is %s", async (_, run) => {
    expect(await read(await repoWith(run))).toBeNull();
  });

  it("leaves an index to git if it uses SHA-256 or is damaged", async () => {
    const repo = await makeRepo({ files: {} });
    await git(repo, "init", "--quiet", "--object-format=sha256", "other");
    const other = join(repo, "other");
    await writeFiles(other, { a: "a", b: "b" });
    await git(other, "add", "a", "b");
    expect(await read(other)).toBeNull();
    const whole = await readFile(join(await repoWith(), ".git/index"));
    for (const length of [0, 11, 40, 500, whole.length - 1]) {
      expect(await list(whole.subarray(0, length), [])).toBeNull();
    }
  });
});
