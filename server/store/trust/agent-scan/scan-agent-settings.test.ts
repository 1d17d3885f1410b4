/*
 * Runs `scanAgentSettings` on real folders, links, pipes and git repositories, and compares the
 * entries it returns. Most tests of the first two groups write files into a fresh `folder` through
 * `scan` and compare lines of the form "key = value (source)", including their order. The last
 * group builds repositories and worktrees, mostly scanned through `scanRepo`, which also requires
 * that the scan didn't fail. Where approvals matter, tests compare the entries or their ids, since
 * two entries can show the same text and still differ in identity.
 */
import { mkdir, rm, symlink } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { git, makeRepo } from "../../../../test/bench/index.js";
import { linesOf, makeFolder, makePipe, writeFiles } from "../trust.fixture.js";
import { scanAgentSettings } from "./scan-agent-settings.js";

const json = (value: unknown) => JSON.stringify(value);
/**
 * Front matter that yields one "allowed-tools" entry. It ends after the closing dashes, so text
 * appended to it is body, not front matter.
 */
const skill = (tools: string) => `---\nname: x\nallowed-tools: ${tools}\n---\n`;

let folder: string;
beforeEach(async () => {
  folder = await makeFolder();
});

/**
 * Adds to what `folder` already holds, so a second call within one test also sees the files of the
 * first. As `folder` is the base too, sources appear relative to it.
 */
async function scan(files: Record<string, string>): Promise<string[]> {
  await writeFiles(folder, files);
  return linesOf((await scanAgentSettings([folder], folder)).entries);
}

describe("settings of the agent", () => {
  const settings = ".claude/settings.json";

  // Each row has a title, the content of the settings file and the expected lines without their
  // source. Empty lists matter as much as the others: they show which values must not bother the
  // user, such as a `cleanupPeriodDays` of 90, while 7 and 0 are reported. In the row on
  // permissions, the repeated "Read" gives one line and `deny` gives none.
  it.each<[string, unknown, string[]]>([
    [
      "programs",
      { apiKeyHelper: "x", env: {}, sandbox: { ripgrep: { command: "rg" } } },
      ["apiKeyHelper = x", 'sandbox.ripgrep = {"command":"rg"}'],
    ],
    [
      "each permission",
      { permissions: { allow: ["Bash(a)", "Read", "Read"], deny: ["Write"] } },
      ["permissions.allow: Bash(a) = Bash(a)", "permissions.allow: Read = Read"],
    ],
    [
      "a permission that is no list",
      { enableAllProjectMcpServers: true, sandbox: { network: { httpProxyPort: 0 } } },
      ["enableAllProjectMcpServers = true", "sandbox.network.httpProxyPort = 0"],
    ],
    [
      "a protection that is off",
      { sandbox: { enabled: false, failIfUnavailable: true } },
      ["sandbox.enabled = false"],
    ],
    ["a protection that is on", { sandbox: { enabled: true } }, []],
    ["keys without effect", { agent: null, statusLine: false, env: {}, enabledPlugins: [], model: "x" }, []],
    ["conversations that would go", { cleanupPeriodDays: 7 }, ["cleanupPeriodDays = 7"]],
    ["all of them", { cleanupPeriodDays: 0 }, ["cleanupPeriodDays = 0"]],
    ["conversations that are kept for longer", { cleanupPeriodDays: 90 }, []],
    ["inherited names", { permissions: "constructor", constructor: { allow: 1 } }, []],
    [
      "hooks",
      {
        hooks: {
          Stop: [
            {
              hooks: [
                { type: "command", command: "a" },
                { type: "http", url: "u", command: "b" },
              ],
            },
          ],
        },
      },
      ["hooks.Stop = a", 'hooks.Stop = {"type":"http","url":"u","command":"b"}'],
    ],
    [
      "hooks with a matcher",
      { hooks: { PreToolUse: [{ matcher: "Bash", hooks: [{ command: "a" }] }, { matcher: "" }] } },
      ["hooks.PreToolUse (Bash) = a", 'hooks.PreToolUse = {"matcher":""}'],
    ],
    ["hooks of another shape", { hooks: { Stop: "x", Start: {} } }, ["hooks.Stop = x"]],
    ["hooks that are no object", { hooks: ["x"] }, ['hooks = ["x"]']],
  ])("finds %s", async (_, value, expected) => {
    // The byte order mark in front makes `JSON.parse` fail unless the reader removes it first, so
    // every row covers that as well.
    expect(await scan({ [settings]: `\uFEFF${json(value)}` })).toEqual(
      expected.map((line) => `${line} (${settings})`),
    );
  });

  // The second row is valid JSON, but a list can't hold settings, so it must be reported in the
  // same way as broken text.
  it.each([
    ["text that is no JSON", "{oops", "{oops"],
    ["a list", "[1]", "[1]"],
  ])("reports %s", async (_, text, shown) => {
    expect(await scan({ [settings]: text, ".mcp.json": text })).toEqual([
      `(unreadable) = ${shown} (${settings})`,
      `(unreadable) = ${shown} (.mcp.json)`,
    ]);
  });

  it("reports a pipe without waiting for it", async () => {
    // Opening a pipe for reading normally blocks until something writes to it. A scan that simply
    // opened the file would hang here until the test times out.
    makePipe(join(folder, ".mcp.json"));
    expect(await scan({})).toEqual(["(unreadable) = not a regular file, so it was not read (.mcp.json)"]);
  });

  it("ignores Plenara's own hooks, but only in the local file and exactly as it writes them", async () => {
    const own = { type: "command", command: "own" };
    // Three hooks: the exact own one, one with another command, and the own command with an extra
    // field. In the shared file the first and third show the same line, so two lines remain. In
    // the local file the first is ignored, so "own" there comes from the third.
    const hooks = { Stop: [{ hooks: [own, { ...own, command: "other" }, { ...own, shell: "x" }] }] };
    await writeFiles(folder, { [settings]: json({ hooks }), ".claude/settings.local.json": json({ hooks }) });
    // Replaces the real check, so the test doesn't depend on where this program is installed.
    const isAppHook = (command: string) => command === "own";
    const { entries } = await scanAgentSettings([folder], folder, { isAppHook });
    expect(linesOf(entries)).toEqual([
      `hooks.Stop = own (${settings})`,
      `hooks.Stop = other (${settings})`,
      "hooks.Stop = other (.claude/settings.local.json)",
      "hooks.Stop = own (.claude/settings.local.json)",
    ]);
  });

  it("treats the home folder's settings as the user's own, but not its tool servers", async () => {
    const files = {
      [settings]: json({ apiKeyHelper: "x" }),
      ".claude/skills/a/SKILL.md": skill("Bash"),
      ".mcp.json": json({ mcpServers: { files: { command: "x" } } }),
    };
    await writeFiles(homedir(), files);
    // The search for nested folders starts here too, so the skill would come back that way if the
    // home folder's `.claude` weren't excluded there as well.
    const { entries } = await scanAgentSettings([homedir()], homedir());
    expect(linesOf(entries)).toEqual(['mcpServers.files = {"command":"x"} (.mcp.json)']);
    // `beforeEach` renews only `folder`, so files in the home folder would otherwise remain for
    // later tests.
    for (const name of Object.keys(files)) await rm(join(homedir(), name));
  });
});

describe("agents, skills, commands and plugins", () => {
  it("finds what their front matter adds", async () => {
    const lines = await scan({
      ".claude/agents/team/a.md": "---\npermissionMode: x\n---\n",
      ".claude/agents/b.txt": skill("Bash"),
      ".claude/skills/c/SKILL.md": skill("Bash(c)"),
      ".claude/skills/c/more/SKILL.md": skill("no skill"),
      ".claude/commands/d.md": `${skill("Read")}permissionMode: x`,
      "docs/.claude/skills/e/SKILL.md": skill("Bash(e)"),
      "node_modules/x/.claude/skills/e/SKILL.md": skill("skipped"),
    });
    // Absent are the file that isn't Markdown, the `SKILL.md` below another skill, the copy in
    // `node_modules`, and the `permissionMode` of `d.md`, which stands after the front matter.
    expect(lines).toEqual([
      "permissionMode = x (.claude/agents/team/a.md)",
      "allowed-tools = Bash(c) (.claude/skills/c/SKILL.md)",
      "allowed-tools = Read (.claude/commands/d.md)",
      "allowed-tools = Bash(e) (docs/.claude/skills/e/SKILL.md)",
    ]);
  });

  it("stops at a circle of links, and at its limit", async () => {
    await mkdir(join(folder, ".claude/agents"), { recursive: true });
    // The target is relative to `.claude/agents`, so the link leads back to `.claude` and from
    // there to itself again. `a.md` must still appear just once.
    await symlink("..", join(folder, ".claude/agents/up"));
    expect(await scan({ ".claude/agents/a.md": skill("Read") })).toEqual([
      "allowed-tools = Read (.claude/agents/a.md)",
    ]);
    // One file more than the limit of 2048. The files are empty, so they add no entries of their
    // own.
    const many = Array.from({ length: 2_049 }, (_, index) => [`.claude/commands/${index}.md`, ""]);
    expect(await scan(Object.fromEntries(many))).toContainEqual(
      "(too many files) = .claude/commands holds more than 2048 files and folders. The scan read the first 2048 " +
        "files; Claude may load the rest. (.claude/commands)",
    );
  });

  it("approves a plugin with all of its files", async () => {
    // Lies outside the plugin, so the link made to it below has to be named in the text the user
    // approves.
    const outside = await makeFolder({ "tool.sh": "x" });
    const plugin = join(folder, ".claude/skills/p");
    await writeFiles(plugin, { ".claude-plugin/plugin.json": '{"name":"p"}\n', "run.sh": "one" });
    await symlink(join(outside, "tool.sh"), join(plugin, "tool.sh"));
    // Each call creates a new plugin reader, so nothing remembered from an earlier scan can hide a
    // change on disk.
    const read = async () => (await scanAgentSettings([folder], folder)).entries;
    const [before, ...others] = await read();
    expect(others).toEqual([]);
    // The 3 files are the manifest, `run.sh` and the link; the `.claude-plugin` folder isn't
    // counted. The line break at the end of the manifest is trimmed.
    expect(before).toMatchObject({
      key: "plugin",
      source: ".claude/skills/p/.claude-plugin/plugin.json",
      value:
        '{"name":"p"}\n\nAllowing this allows the 3 files in .claude/skills/p as they are now.\n\n' +
        `Links that leave the plugin folder, which Claude reads too:\ntool.sh -> ${outside}/tool.sh`,
    });
    // Without a change the whole entry must stay equal, or the user would be asked again at each
    // scan.
    expect(await read()).toEqual([before]);
    await writeFiles(plugin, { "run.sh": "two" });
    const [after] = await read();
    // The new content of `run.sh` shows in the id alone, because the text mentions just the number
    // of files.
    expect(after?.id).not.toBe(before?.id);
    expect(after?.value).toBe(before?.value);
  });

  it("reports a plugin that is too large to read", async () => {
    // These 512 would fit exactly. The manifest and its folder bring the plugin to 514 items,
    // which is past the limit.
    const files = Array.from({ length: 512 }, (_, index) => [`.claude/skills/p/f${index}`, ""]);
    const [line] = await scan({
      ...Object.fromEntries(files),
      ".claude/skills/p/.claude-plugin/plugin.json": "{}",
    });
    expect(line).toMatch(
      /^\(plugin too large\) = \{\}\n\n\.claude\/skills\/p holds more than 512 files and folders\./,
    );
  });
});

describe("what a repository brings along", () => {
  const scanRepo = async (repo: string, mainCheckout: string | null = null) => {
    // The folder is also the base and the root of the checkout. Checking `failed` here keeps a
    // listing that git couldn't finish from passing as a short but correct result.
    const { entries, failed } = await scanAgentSettings([repo], repo, { top: repo, mainCheckout });
    expect(failed).toBe(false);
    return entries;
  };

  it("finds nested folders, even ignored ones, links and nested repositories", async () => {
    const repo = await makeRepo({
      files: {
        ".gitignore": "build",
        "docs/.claude/skills/a/SKILL.md": skill("a"),
        "agents/skills/b/SKILL.md": skill("b"),
      },
    });
    await writeFiles(repo, { "build/x/.claude/commands/c.md": skill("c") });
    await mkdir(join(repo, "linked"));
    // Leads to `agents` in the root of the repository, so the skill `b` is found under the link's
    // path although its real folder isn't called `.claude`.
    await symlink("../agents", join(repo, "linked/.claude"));
    await makeRepo({ at: join(repo, "inner"), files: { "sub/.claude/agents/d.md": skill("d") } });
    await makeRepo({ at: join(repo, ".claude/plugins/p"), files: { "q/.claude-plugin/plugin.json": "{}" } });
    const pinned = await makeRepo({
      at: join(repo, "pinned"),
      files: { ".claude/commands/e.md": skill("e") },
    });
    // For a folder with its own repository, git records just a commit and none of the files in it.
    await git(repo, "add", "pinned");
    const found = async () => (await scanRepo(repo)).map(({ key, source }) => `${key} ${source}`);
    expect(await found()).toEqual([
      "allowed-tools build/x/.claude/commands/c.md",
      "allowed-tools docs/.claude/skills/a/SKILL.md",
      "allowed-tools inner/sub/.claude/agents/d.md",
      "allowed-tools linked/.claude/skills/b/SKILL.md",
      "allowed-tools pinned/.claude/commands/e.md",
      "plugin .claude/plugins/p/q/.claude-plugin/plugin.json",
    ]);
    // The folder is committed, but it is no longer a repository, so git lists nothing below it.
    await rm(join(pinned, ".git"), { recursive: true });
    expect(await found()).toContain("allowed-tools pinned/.claude/commands/e.md");
  });

  it("counts what another checkout shares with this one only once", async () => {
    const files = { "docs/.claude/skills/a/SKILL.md": skill("a") };
    const repo = await makeRepo({ files });
    await writeFiles(repo, {
      ".claude/settings.local.json": json({ apiKeyHelper: "x" }),
      ".claude/commands/b.md": skill("b"),
    });
    const main = await scanRepo(repo);
    // The local settings, the command and the committed skill.
    expect(main).toHaveLength(3);

    // Next to the repository and not below it, so the walk through the main checkout can't come
    // across this worktree.
    const outside = join(dirname(repo), "outside");
    await git(repo, "worktree", "add", "--quiet", outside);
    const linked = await scanRepo(outside, repo);
    // The worktree itself has just the committed skill; the other two come from the main checkout.
    // Equal ids mean that an approval in one checkout counts in the other. The order differs,
    // hence the sorting.
    expect(linked.map((entry) => entry.id).sort()).toEqual(main.map((entry) => entry.id).sort());
    expect(linked.map((entry) => entry.when)).toContain(
      "applies when Claude uses this command; read from the main checkout",
    );

    const inside = join(repo, ".claude/worktrees/w");
    await git(repo, "worktree", "add", "--quiet", inside);
    await writeFiles(inside, { "docs/.claude/skills/new/SKILL.md": skill("new") });
    const withWorktree = await scanRepo(repo);
    // The worktree also contains the committed skill `a`, but that must merge with the entry of
    // the main checkout and keep its wording. So the new skill is the single addition, at the end.
    expect(withWorktree.slice(0, -1)).toEqual(main);
    expect(withWorktree.at(-1)).toMatchObject({
      source: "docs/.claude/skills/new/SKILL.md",
      when: "applies when Claude uses this agent or skill; read from the worktree .claude/worktrees/w",
    });
  });

  it("reports a nested repository that git can't list, and continues", async () => {
    const repo = await makeRepo();
    const inner = await makeRepo({ at: join(repo, "a/inner") });
    await makeRepo({ at: join(repo, "b/inner"), files: { ".claude/commands/e.md": skill("e") } });
    await rm(join(inner, ".git/config"));
    // Git would wait on this pipe when it reads its configuration, so the scan has to notice it
    // before running git there.
    makePipe(join(inner, ".git/config"));
    // Called directly, because `scanRepo` would reject the failure that is expected here. The
    // skill in `b/inner` shows that one broken repository doesn't stop the others from being read.
    const { entries, failed } = await scanAgentSettings([repo], repo, { top: repo });
    expect(failed).toBe(true);
    expect(linesOf(entries)).toEqual([
      "allowed-tools = e (b/inner/.claude/commands/e.md)",
      "(unreadable file list) = In a/inner: .git/config is not a regular file, so git was not run (.)",
    ]);
  });
});
