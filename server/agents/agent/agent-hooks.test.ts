import { existsSync, lstatSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { git, makeRepo, openSandbox } from "../../../test/bench/index.js";
import { isAppHookCommand } from "../../lib/self-invocation.js";
import { createWorktree } from "../worktrees/worktrees.js";
import {
  agentHooksSettings,
  hasAgentHooks,
  installAgentHooks,
  installMemoryCaptureHook,
  installScopeCheckHook,
  removeScopeCheckHook,
  settingsLocalPath,
} from "./agent-hooks.js";

const cli = { exec: "/usr/bin/node", args: ["/opt/plenara/cli.js"], env: {} };
const target = { source: "o'site", taskId: "abcde" };

let folder: string;
let file: string;

beforeEach(() => {
  folder = openSandbox({ apply: true }).root;
  file = settingsLocalPath(folder);
});

function write(text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

const read = () => JSON.parse(readFileSync(file, "utf8"));
const commands = (event: string): string[] =>
  read().hooks[event].flatMap((group: { hooks?: { command: string }[] }) =>
    (group.hooks ?? []).map(({ command }) => command),
  );

const own = (command: string) => ({ hooks: [{ type: "command", command }] });
const PROMPT = "UserPromptSubmit";

describe("the agent's hooks", () => {
  it("are added once for each event, after the user's own hooks", async () => {
    const settings = {
      model: "opus",
      hooks: {
        Stop: [own("say done"), { matcher: "x" }, own("'old' 'hooks' 'ingest' '--event' 'Stop' # plenara")],
        SessionStart: [own("date")],
      },
      env: { A: "1" },
    };
    write(JSON.stringify(settings));
    await installAgentHooks(folder, target, cli);
    await installAgentHooks(folder, target, cli);

    const { hooks } = agentHooksSettings(target, cli);
    const [stop] = hooks.Stop ?? [];
    expect(stop?.hooks[0]?.command).toBe(
      "'/usr/bin/node' '/opt/plenara/cli.js' 'hooks' 'ingest' '--event' 'Stop' '--source' 'o'\\''site' " +
        "'--task-id' 'abcde' # plenara",
    );
    expect(
      Object.values(hooks)
        .flat()
        .every(({ hooks: [hook] }) => isAppHookCommand(hook?.command ?? "", cli)),
    ).toBe(true);
    const expected = {
      ...settings,
      hooks: {
        Stop: [own("say done"), { matcher: "x" }, stop],
        SessionStart: [own("date")],
        ...withoutStop(hooks),
      },
    };
    expect(readFileSync(file, "utf8")).toBe(`${JSON.stringify(expected, null, 2)}\n`);
  });

  const withoutStop = ({ Stop: _, ...rest }: Record<string, unknown>) => rest;

  it("of different kinds are installed next to each other", async () => {
    await installMemoryCaptureHook(folder, "site", cli);
    await installScopeCheckHook(folder, "old", cli);
    await installAgentHooks(folder, target, cli);
    await installScopeCheckHook(folder, "site", cli);
    expect(commands(PROMPT).map((command) => command.replace(/^.*cli\.js' /, ""))).toEqual([
      "'memory-capture' '--slug' 'site' # plenara-memory-capture",
      expect.stringContaining("'hooks' 'ingest' '--event' 'UserPromptSubmit'"),
      "'hooks' 'scope-check' '--slug' 'site' # plenara-scope-check",
    ]);
    await removeScopeCheckHook(folder);
    expect(commands(PROMPT)).toHaveLength(2);
  });

  it.each([
    ["text that does not parse", '{"hooks": {'],
    ["a list", "[]"],
    ["hooks of an unknown form", '{"hooks": ["a"]}'],
    ["an event of an unknown form", '{"hooks": {"UserPromptSubmit": "a"}}'],
  ])("don't overwrite %s", async (_, text) => {
    write(text);
    const refusal = `${file} exists but could not be read; refusing to overwrite it.`;
    await expect(installAgentHooks(folder, target, cli)).rejects.toThrow(refusal);
    await expect(installScopeCheckHook(folder, "site", cli)).rejects.toThrow(refusal);
    await removeScopeCheckHook(folder);
    expect(readFileSync(file, "utf8")).toBe(text);
  });

  it("are removed without changing a file that has none", async () => {
    await removeScopeCheckHook(folder);
    expect(existsSync(join(folder, ".claude"))).toBe(false);
    const text = JSON.stringify({ hooks: { [PROMPT]: [own("date")] } });
    write(text);
    await removeScopeCheckHook(folder);
    expect(readFileSync(file, "utf8")).toBe(text);
  });
});

describe("a link to the user's own settings", () => {
  const FILE = ".claude/settings.local.json";
  const before = '{"model":"opus"}';
  let user: string;
  let repo: string;

  beforeEach(async () => {
    user = join(folder, "home/.claude/settings.json");
    writeFileSync(user, before);
    // Create the repository next to its worktrees, so that the same relative link leads to the user's settings from
    // both.
    repo = await makeRepo({ at: join(folder, "trees/repo") });
  });

  const link = (path: string) => {
    const isFolder = path === ".claude";
    if (!isFolder) mkdirSync(join(repo, ".claude"));
    if (isFolder) writeFileSync(join(folder, "home", FILE), before);
    symlinkSync(isFolder ? "../../home/.claude" : "../../../home/.claude/settings.json", join(repo, path));
  };
  const commit = async () => {
    await git(repo, "add", ".");
    await git(repo, "commit", "--quiet", "-m", "Add a link");
  };

  it.each([
    ["as a file, in a card's worktree", FILE, true],
    ["as a folder, in a card's worktree", ".claude", true],
    ["as a file, in the project's folder", FILE, false],
    ["as a folder, in the project's folder", ".claude", false],
  ])("isn't followed if it came with the repository: %s", async (_, path, isWorktree) => {
    link(path);
    await commit();
    const workspace = isWorktree
      ? await createWorktree(repo, "abcde", "main", { worktreesDir: join(folder, "trees") })
      : repo;
    const refusal = `${FILE} leads out of ${workspace}. Nothing was written there.`;
    await expect(installAgentHooks(workspace, target, cli)).rejects.toThrow(refusal);
    await expect(installScopeCheckHook(workspace, "site", cli)).rejects.toThrow(refusal);
    // The link may lead to settings with another card's hooks. These hooks must not count as this card's, and must
    // stay.
    const { hooks } = agentHooksSettings(target, cli);
    const left = JSON.stringify({ hooks: { ...hooks, [PROMPT]: [own("check # plenara-scope-check")] } });
    writeFileSync(settingsLocalPath(workspace), left);
    await removeScopeCheckHook(workspace);
    expect([await hasAgentHooks(workspace), readFileSync(settingsLocalPath(workspace), "utf8")]).toEqual([
      false,
      left,
    ]);
  });

  it.each([FILE, ".claude"])("is followed if the user made it in the project's folder: %s", async (path) => {
    link(path);
    await installAgentHooks(repo, target, cli);
    expect(await hasAgentHooks(repo)).toBe(true);
    expect(lstatSync(join(repo, path)).isSymbolicLink()).toBe(true);
    expect(readFileSync(settingsLocalPath(repo), "utf8")).toContain('"model": "opus"');
  });
});
