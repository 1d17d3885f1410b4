/*
 * Tests the removal from the inside out: first the functions that turn files into snippets and cut
 * texts, then the whole removal for a project. The latter runs on a repository in a sandbox and
 * against a test cloud, both built anew before each test. The helpers read `cloud` and `repoPath`
 * when they are called, so a test can assign another cloud or repository and then call `remove`
 * again.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  makeRepo,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  type TeamCloud,
} from "../../../test/bench/index.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { removeSkerrowForProject } from "./remove-for-project.js";
import { isSkerrowRule, skerrowSectionLines, stripSkerrowHooks } from "./skerrow-texts.js";
import { batchSnippets, knowledgeSnippets, memoryFileSnippet, memoryLogSnippets } from "./snippets.js";

describe("the old memory tool's knowledge", () => {
  it("is read from its files", () => {
    const text =
      "## Key Learnings\n- Use tabs\n- <!-- none -->\n- \n## Other\n- no\n## Decision log\n* We ship\n";
    // The HTML comment, the empty item and the item below the unknown heading "Other" are left
    // out. Both "-" and "*" start an item.
    expect(knowledgeSnippets(text)).toEqual(["Learning: Use tabs", "Decision: We ship"]);
    const log =
      "| Time | What |\n|---|---|\n| 10:00 | Moved the basket | — |\n| 11 | Edited a/b.ts |\n| 12 | x |";
    // The row of 10:00 loses its cell with the lone dash. The row of 11 counts as telemetry
    // because its second cell is just "Edited" and a path. The row of 12 gives "12 — x", which has
    // 4 characters without spaces and so misses the minimum of 8.
    expect(memoryLogSnippets(log)).toEqual({ snippets: ["10:00 — Moved the basket"], telemetry: 1 });
    expect(memoryLogSnippets(log, { includeActivityLog: true }).snippets).toHaveLength(2);
  });

  it.each([
    [
      '---\nname: "Tabs"\ntype: project\ndescription: How\n---\nUse tabs.\n',
      "Memory (project) Tabs: How\n\nUse tabs.",
    ],
    ["Use tabs.", "Memory (memory) note\n\nUse tabs."],
    ["---\ntype: user\n---\nMine.", null],
    ["---\npersonal: true\n---\nMine.", null],
  ])("leaves out personal notes (%#)", (text, snippet) => {
    expect(memoryFileSnippet("note.md", text)).toBe(snippet);
  });

  it("is sent in batches", () => {
    const sizes = (lengths: number[]) =>
      batchSnippets(lengths.map((length) => "x".repeat(length))).map(({ length }) => length);
    // One byte each, so the limit of 100 texts per request applies, not the one for bytes.
    expect(sizes(Array(101).fill(1))).toEqual([100, 1]);
    // 40,000 and 30,000 bytes together exceed the 65,536 of one request. The text of 70,000 is too
    // large by itself, but still gets its own request, and nothing can join it afterwards.
    expect(sizes([40_000, 30_000, 70_000, 1])).toEqual([1, 1, 1, 1]);
  });
});

describe("the tool's traces in texts", () => {
  it.each([
    ["# A\nx\n## Skerrow\ny\n### More\nz\n## B\nw", "# A\nx\n## B\nw\n", null],
    ["# A\n@.skerrow/SKERROW.md\n\n\n\nx", "# A\n\nx\n", null],
    ["# A\nUse Skerrow.\n## Skerrow\ny", null, /outside the section/],
    ["# A\nUse Skerrow.", null, /outside a removable section/],
    ["# A", null, null],
  ])("removes the tool's section if that is safe: %j", (text, rest, unsafe) => {
    const section = skerrowSectionLines(text);
    // Null in the table stands for a text that wasn't changed. In the first case, "### More" goes
    // along with the section because it is a deeper heading, and "## B" ends it.
    expect(section.removed ? section.text : null).toBe(rest);
    if (unsafe) expect(section.unsafe).toMatch(unsafe);
    else expect(section.unsafe).toBeNull();
  });

  it("removes the tool's hooks and recognises its rules, but leaves others alone", () => {
    const hook = (command: string) => ({ type: "command", command });
    const groups = [
      { hooks: [hook("node .skerrow/hooks/a.js"), hook("mine")] },
      { hooks: [hook("x .skerrow/hooks/b")] },
    ];
    const stripped = stripSkerrowHooks(JSON.stringify({ model: "m", hooks: { Stop: groups } }));
    // One hook from each group. The second group has no other hook, so it disappears from `Stop`
    // entirely, while the first keeps "mine".
    expect(stripped?.removed).toBe(2);
    expect(JSON.parse(stripped?.text ?? "")).toEqual({
      model: "m",
      hooks: { Stop: [{ hooks: [hook("mine")] }] },
    });
    // A list is valid JSON, but not an object, so there are no settings to edit.
    expect(stripSkerrowHooks("[1]")).toBeNull();
    expect(isSkerrowRule("---\na: b\n---\n# Rules\nAsk skerrow.\n")).toBe(true);
    expect(isSkerrowRule("Ask skerrow.\nBe kind.")).toBe(false);
  });
});

describe("removing the tool", () => {
  // The repository gets all of these files, and the cloud gets a copy of CLAUDE.md. The tests
  // compare both places with these texts afterwards.
  const files = {
    "CLAUDE.md": "# Site\nBe brief.\n## Skerrow\nAsk it.\n",
    ".skerrow/voxbury.md": "## Key learnings\n- Use tabs\n",
    ".skerrow/config.json": "{}",
  };
  let sandbox: Sandbox;
  let cloud: TeamCloud;
  let ctx: ServerContext;
  let repoPath: string;
  beforeEach(async () => {
    sandbox = openSandbox({ apply: true });
    cloud = await openTeamCloud();
    repoPath = await makeRepo({ sandbox, at: join(sandbox.home, "site"), files });
    ctx = createServerContext(defaultConfig());
    await ctx.registry.add(repoPath, "Site");
    cloud.brain.put("site", "CLAUDE.md", files["CLAUDE.md"]);
    // `answerAs` is declared further down, which works because this hook runs only after the whole
    // `describe` body has been evaluated.
    answerAs(cloud, [{}]);
  });
  // Sets up a cloud that accepts and processes one text per request. `memories` is what it then
  // claims to know: an empty list makes the removal stop, one entry of any form is enough to go
  // on.
  const answerAs = (team: TeamCloud, memories: object[]) => {
    team.handle("POST /api/projects/*/memory/sync", () => ({
      json: { enqueued: 1, deduped: 0, received: 1, processed: 1 },
    }));
    team.handle("GET /api/projects/*/memory/knowledge", () => ({ json: { memories } }));
  };
  const remove = (apply = true) => {
    const access = { workersUrl: cloud.url, apiToken: cloud.token };
    return removeSkerrowForProject(ctx, {
      ...{ slug: "site", repoPath, apply, cloud: access },
      setSyncSkerrowOff: async () => void (await ctx.registry.updateMeta("site", { syncSkerrow: false })),
    });
  };
  // Checks the three places that a removal changes: the tool's folder, the CLAUDE.md in the
  // repository and the team's copy in the cloud.
  const isWhole = () =>
    existsSync(join(repoPath, ".skerrow/voxbury.md")) &&
    readFileSync(join(repoPath, "CLAUDE.md"), "utf8") === files["CLAUDE.md"] &&
    cloud.brain.files("site").get("CLAUDE.md")?.text === files["CLAUDE.md"];

  it("makes a backup, and cleans the team's files, too", async () => {
    expect(await remove(false)).toMatchObject({
      applied: false,
      plan: { deleteSkerrow: true, editClaudeMd: true },
    });
    // The call before was a dry run, so it may report a plan, but must leave everything in place
    // for the real run below.
    expect(isWhole()).toBe(true);

    const { applied, reason, backupDir, migratedSnippets, sharedBrain } = await remove();
    expect({ applied, reason, migratedSnippets }).toEqual({
      applied: true,
      reason: null,
      migratedSnippets: 1,
    });
    expect(existsSync(join(repoPath, ".skerrow"))).toBe(false);
    expect(readFileSync(join(repoPath, "CLAUDE.md"), "utf8")).toBe("# Site\nBe brief.\n");
    expect(cloud.brain.files("site").get("CLAUDE.md")?.text).toBe("# Site\nBe brief.\n");
    // The backup keeps the relative paths and the texts from before the removal, including the
    // section that CLAUDE.md has lost by now.
    for (const [path, text] of Object.entries(files))
      expect(readFileSync(join(backupDir ?? "", path), "utf8")).toBe(text);
    expect(sharedBrain).toMatchObject({ scanned: 1, cleaned: ["CLAUDE.md"], failed: [] });
    expect((await ctx.registry.get("site"))?.syncSkerrow).toBe(false);
    expect(await remove()).toMatchObject({ nothingToDo: true });
  });

  it.each([
    [
      "the cloud refuses the knowledge",
      "POST /api/projects/*/memory/sync",
      { status: 500 },
      /^Migration failed/,
    ],
    [
      "the cloud drops a text",
      "POST /api/projects/*/memory/sync",
      { json: { enqueued: 0, deduped: 0, received: 1, processed: 0 } },
      /server dropped 1 of 1 snippets$/,
    ],
    [
      "the cloud knows nothing",
      "GET /api/projects/*/memory/knowledge",
      { json: { memories: [] } },
      /the corpus holds nothing/,
    ],
    ["the cloud can't say", "GET /api/projects/*/memory/knowledge", { status: 503 }, /corpus returned 503/],
  ] as const)("changes nothing if %s", async (_, route, reply, reason) => {
    // Replaces a single answer of the working setup, so the failure can only come from that
    // request. A cloud that receives 1 text and processes 0 reports no error itself; the
    // difference between the two numbers reveals it.
    cloud.replace(route, reply);
    const result = await remove();
    expect(result.applied).toBe(false);
    expect(result.reason).toMatch(reason);
    expect(isWhole()).toBe(true);
  });

  it("sends the knowledge to another organization's cloud, even if the former one has it", async () => {
    // This cloud accepts the upload, but lists no memories, so the tool's files stay and a second
    // attempt is possible.
    answerAs(cloud, []);
    expect((await remove()).applied).toBe(false);
    cloud = await openTeamCloud();
    answerAs(cloud, [{}]);
    expect((await remove()).applied).toBe(true);
    // The new cloud has to receive the text itself. If the earlier upload to the former cloud
    // counted, this number would be 0.
    expect(cloud.requestsTo("POST /api/projects/*/memory/sync")).toHaveLength(1);
  });

  it("changes nothing while the tool's folder contains a user's own file", async () => {
    // `remove` now works on this second repository, still under the slug "site".
    repoPath = await makeRepo({
      sandbox,
      at: join(sandbox.home, "own"),
      files: { ...files, ".skerrow/notes/a.md": "Mine." },
    });
    expect((await remove()).reason).toContain(".skerrow/notes/a.md");
    expect(existsSync(join(repoPath, ".skerrow/notes/a.md"))).toBe(true);
  });
});
