import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { makeRepo, openTeamCloud } from "../../../test/bench/index.js";
import { pullBrain } from "./pull-brain.js";

async function openJoined(files: Record<string, string>) {
  const cloud = await openTeamCloud();
  const repo = await makeRepo({ files });
  return {
    cloud,
    repo,
    read: (path: string) => readFileSync(join(repo, path), "utf8"),
    pull: () => pullBrain("shop", repo, { workersUrl: cloud.url, apiToken: cloud.token }),
  };
}

it("downloads the memory, and no other files from the cloud", async () => {
  const { cloud, repo, pull } = await openJoined({ "lib/CLAUDE.md": "committed" });
  const others = [".git/config", ".claude/settings.json", ".env", "harness/skills/dna/SKILL.md", "run.sh"];
  for (const key of ["CLAUDE.md", "lib/CLAUDE.md", ...others]) cloud.brain.put("shop", key, "team");
  expect(await pull()).toEqual({ filesUpdated: ["CLAUDE.md"], errors: [] });
  expect(readdirSync(repo).sort()).toEqual([".git", "CLAUDE.md", "lib"]);
  cloud.brain.put("shop", ".skerrow/voxbury.md", "# Team");
  expect((await pull()).filesUpdated).toEqual([".skerrow/voxbury.md"]);
});

it("keeps the texts of a folder that already has its own memory", async () => {
  const { cloud, repo, read, pull } = await openJoined({ "lib/CLAUDE.md": "committed" });
  const bugs = (id: string) => JSON.stringify({ version: 1, bugs: [{ id }] });
  writeFileSync(join(repo, "CLAUDE.md"), "mine");
  writeFileSync(join(repo, "lib/CLAUDE.md"), "edited");
  mkdirSync(join(repo, ".skerrow"));
  writeFileSync(join(repo, ".skerrow/buglog.json"), bugs("mine"));
  for (const key of ["CLAUDE.md", "lib/CLAUDE.md"]) cloud.brain.put("shop", key, "team");
  cloud.brain.put("shop", ".skerrow/buglog.json", bugs("team"));
  expect((await pull()).filesUpdated).toHaveLength(3);
  const copyOf = (folder: string) =>
    readdirSync(join(repo, folder)).find((name) => name.startsWith("CLAUDE.conflict.")) ?? "";
  expect([read("CLAUDE.md"), read(copyOf("")), read(`lib/${copyOf("lib")}`)]).toEqual([
    "team",
    "mine",
    "edited",
  ]);
  expect(JSON.parse(read(".skerrow/buglog.json")).bugs).toEqual([{ id: "mine" }, { id: "team" }]);
});

it("doesn't mistake a sign-in page for the memory", async () => {
  const { cloud, repo, pull } = await openJoined({});
  cloud.replace("* /api/**", { text: "<html>Sign in</html>" });
  expect(await pull()).toEqual({ filesUpdated: [], errors: [expect.stringMatching(/^index: /)] });
  expect(existsSync(join(repo, "CLAUDE.md"))).toBe(false);
});
