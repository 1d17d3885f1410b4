import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { listAgentSkills } from "./list-agent-skills.js";
import { listSlashCommands } from "./list-slash-commands.js";

let sandbox: Sandbox;
let repo: string;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  repo = join(sandbox.home, "work", "site");
  vi.stubEnv("PLENARA_HARNESS_DIR", join(sandbox.root, "harness"));
  return () => vi.unstubAllEnvs();
});

function put(path: string, text = ""): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

function installPlugin(): string {
  const folder = join(sandbox.root, "plugin");
  const plugins = { "tools@market": [{ installPath: folder }], broken: [], other: [{}] };
  put(join(sandbox.claudeConfigDir, "plugins", "installed_plugins.json"), JSON.stringify({ plugins }));
  return folder;
}

it("lists each command once: a project's before the user's, and the user's before a plugin's", async () => {
  const plugin = installPlugin();
  put(join(plugin, "commands", "review.md"));
  put(
    join(plugin, "commands", "lint.md"),
    "---\nDescription : 'Lints'\ndescription: later\n---\ndescription: no",
  );
  put(join(sandbox.claudeConfigDir, "commands", "review.md"));
  put(join(sandbox.claudeConfigDir, "commands", "notes.txt"));
  put(join(repo, ".claude", "commands", "review.md"), "no front matter\ndescription: no\n---");
  const lint = { name: "lint", source: "plugin", plugin: "tools", description: "Lints" };
  expect(await listSlashCommands(repo)).toEqual([lint, { name: "review", source: "project" }]);
  expect(await listSlashCommands()).toEqual([lint, { name: "review", source: "user" }]);
});

it("lists each skill once, from the folder that is closest to the agent", async () => {
  put(join(installPlugin(), "skills", "lint", "SKILL.md"), '---\nname: "Linter"\n---\n');
  put(join(sandbox.root, "harness", "dna", "SKILL.md"), "---\ndescription: bundled\n---\n");
  put(join(sandbox.claudeConfigDir, "skills", "empty", "README.md"));
  put(
    join(sandbox.claudeConfigDir, "skills", "mail", "SKILL.md"),
    "---\ndescription: >-\n  Writes mails:\n  short ones\nname: mail\n---\n",
  );
  put(join(dirname(repo), ".claude", "skills", "dna", "SKILL.md"), "---\ndescription: outer\n---\n");
  put(join(repo, ".claude", "skills", "dna", "SKILL.md"), "---\ndescription: inner\n---\n");
  expect(await listAgentSkills(repo)).toEqual([
    { id: "dna", name: "dna", source: "project", description: "inner" },
    { id: "tools:lint", name: "Linter", source: "plugin", plugin: "tools" },
    { id: "mail", name: "mail", source: "user", description: "Writes mails: short ones" },
  ]);
  expect((await listAgentSkills()).map(({ description }) => description)).toContain("bundled");
});

it("treats a damaged plugin registry as empty", async () => {
  put(join(sandbox.claudeConfigDir, "plugins", "installed_plugins.json"), "{");
  expect(await listSlashCommands(repo)).toEqual([]);
});
