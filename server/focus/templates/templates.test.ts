/*
 * Tests sharing from the single argument up to whole computers. The first tests call the cleaning
 * functions directly and compare both the result and the notes for the user. The later ones run
 * the app's procedures against a fake team cloud, whose templates live in the `shared` map. A test
 * can change that map to play a teammate who deletes a template or a newer version that sends one.
 */
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { isObject } from "../../../common/json.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { FocusMcpServer } from "../../../common/records/focus-session.js";
import {
  git,
  makeRepo,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  type TeamCloud,
} from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { aSession } from "../session.fixture.js";
import { cleanArguments } from "./clean-arguments.js";
import { sessionFromTemplate } from "./session-from-template.js";
import { shareFocusTemplate } from "./share-template.js";
import { focusTemplatePayloadSchema } from "./template-payload.js";

/**
 * Builds the literal text "${NAME}". The backslash keeps the first dollar sign from starting a
 * substitution.
 */
const variable = (name: string) => `\${${name}}`;
const aServer = (fields: Partial<FocusMcpServer>): FocusMcpServer => ({
  ...{ name: "db", transport: "stdio", args: [], env: {}, headers: {} },
  ...fields,
});

describe("arguments", () => {
  // Each row holds the arguments, what is shared of them, and the notes in order. A removed value
  // leaves an empty text or its bare name, so the number of arguments stays the same. In
  // "Server=h;Password=pw;Port=1", "Server" isn't a secret name, so the rest is split into words,
  // and only "Password=pw" loses its value. The last two rows must come back unchanged:
  // "auth-proxy" is part of a value and not a name, and the JSON text keeps its spaces because
  // nothing in it was removed.
  it.each<[string[], string[], string[]]>([
    [["--api-key", "k", "--verbose"], ["--api-key", "", "--verbose"], ["argument after --api-key"]],
    [["--password=pw"], ["--password="], ["value of --password"]],
    [
      ["--token", variable("TOKEN"), `--auth=Bearer ${variable("TOKEN")}`],
      ["--token", variable("TOKEN"), `--auth=Bearer ${variable("TOKEN")}`],
      [],
    ],
    [["--header", "Authorization: Bearer sk"], ["--header", "Authorization:"], ["header Authorization"]],
    [
      ["-H", `X-Who:${variable("ME")}`, "--header=X-Me: me"],
      ["-H", `X-Who:${variable("ME")}`, "--header=X-Me:"],
      ["header X-Me"],
    ],
    [["-e", "GITHUB_TOKEN=ghp"], ["-e", "GITHUB_TOKEN="], ["value of GITHUB_TOKEN"]],
    [
      ["-e", "DB=postgres://u:pw@h/db?x=1"],
      ["-e", "DB=postgres://h/db"],
      ["sign-in and query removed from the address"],
    ],
    [
      ["jdbc:postgresql://u:pw@h/db"],
      ["jdbc:postgresql://h/db"],
      ["sign-in and query removed from the address"],
    ],
    [["Server=h;Password=pw;Port=1"], ["Server=h;Password=;Port=1"], ["value of Password"]],
    [
      ["--config", '{"apiKey":"k","port":1,"auth":{"user":"u"},"args":["--token","t"]}'],
      ["--config", '{"apiKey":"","port":1,"auth":{"user":""},"args":["--token",""]}'],
      ["value of apiKey", "value of auth.user", "argument after --token"],
    ],
    [
      ["-c", "npx server --key k 'Authorization: Bearer sk' --port 1"],
      ["-c", "npx server --key \"\" 'Authorization:' --port 1"],
      ["argument after --key", "value of Authorization"],
    ],
    ...[
      ["--port=8080", "-p", "3000:3000", "-v", "/home/a b:/data", "ghcr.io/acme/auth-proxy:1.2"],
      ["-y", "@acme/server@latest", "--mode", "a=b", '{ "depth": 2 }', "https://h/p", ""],
    ].map((args): [string[], string[], string[]] => [args, args, []]),
  ])("%j are shared as %j", (args, expected, removed) => {
    const notes: string[] = [];
    expect(cleanArguments(args, (what) => notes.push(what))).toEqual(expected);
    expect(notes).toEqual(removed);
  });
});

it("shares no secrets, and names each one that it removes", () => {
  // The values "s1" to "s12" mark everything that must not be shared. A single search for "s" and
  // a digit then covers the whole payload, so no other value in this test may contain such a pair.
  const env = { TOKEN: "s1", REGION: "s2", OTHER: variable("OTHER") };
  // Has a marker in the user name, password, query and fragment. Together they give only one note.
  const url = "https://s3:s4@h:1/mcp?key=s5#s6";
  const session = aSession({
    workingProjectDir: "/home/s7",
    localLlm: { baseUrl: "http://s8@h/", model: "m", apiKey: "s9" },
    mcpServers: [
      aServer({ command: "npx", args: ["--token", "s10"], env }),
      aServer({
        name: "web",
        transport: "http",
        url,
        headers: { Accept: "s11", Authorization: `Bearer ${variable("T")}` },
      }),
    ],
    injections: [{ id: "1", name: "Look", description: "", body: "b", images: ["s12.png"], createdAt: "" }],
  });
  // Without a project, the folder isn't shared, and the first note says so.
  const { payload, removed } = shareFocusTemplate(session, null);
  expect(JSON.stringify(payload)).not.toMatch(/s\d/);
  // The second server keeps its `Authorization` header, because "Bearer ${T}" only refers to a
  // variable.
  expect(payload.mcpServers[1]).toMatchObject({
    url: "https://h:1/mcp",
    headers: { Authorization: `Bearer ${variable("T")}` },
  });
  // Compares the order too: folder, local model, servers, then saved prompts. REGION and Accept
  // are listed although their names don't look secret, because plain environment and header values
  // are all removed.
  expect(removed).toEqual([
    "Folder: not a registered board project, so teammates choose their own",
    "Local model: API key",
    "Local model: sign-in and query removed from the address",
    "MCP server db: argument after --token",
    "MCP server db: env TOKEN",
    "MCP server db: env REGION",
    "MCP server web: sign-in and query removed from the address",
    "MCP server web: header Accept",
    "Saved prompt Look: 1 image",
  ]);
});

describe("the team's templates", () => {
  let sandbox: Sandbox;
  let cloud: TeamCloud;
  // Maps each id to the name and payload that were last sent for it.
  let shared: Map<string, object>;

  beforeEach(async () => {
    sandbox = openSandbox({ apply: true });
    cloud = await openTeamCloud();
    shared = new Map();
    // Spread last into each listed template, so every computer sees all of them as its own.
    const facts = { author: "Ann", mine: true, canDelete: true, updatedAt: "2026-01-01T00:00:00.000Z" };
    cloud.handle("GET /api/focus-templates", () => ({
      json: { templates: [...shared].map(([id, entry]) => ({ id, ...entry, ...facts })) },
    }));
    cloud.handle("POST /api/focus-templates", ({ body }) => {
      // Counts the requests and not the entries, so an id isn't used again after `shared` is
      // cleared. The first template is "t1", and the next one that is created is "t2".
      const id = `t${cloud.requestsTo("POST /api/focus-templates").length}`;
      shared.set(id, isObject(body) ? body : {});
      return { json: { id } };
    });
    cloud.handle("PUT /api/focus-templates/*", ({ body }, id = "") => {
      // With this answer, `replaceShared` returns null, and `shareTemplate` creates the template
      // anew.
      if (!shared.has(id)) return { status: 404, json: { error: "Not found" } };
      shared.set(id, isObject(body) ? body : {});
      return { json: { id } };
    });
    cloud.handle("DELETE /api/focus-templates/*", (_, id = "") => ({ json: { ok: shared.delete(id) } }));
  });

  /** Opens a team member's computer with its own clone. */
  async function openComputer(withCloud = true) {
    openSandbox({ apply: true });
    const access = withCloud ? { workersUrl: cloud.url, apiToken: cloud.token } : null;
    // Replaces only the cloud access. The rest of the context is what the server itself creates.
    const ctx = { ...createServerContext(defaultConfig()), getCloudConfig: () => access };
    const repo = await makeRepo({ sandbox });
    // The expected slug "site" comes from this name.
    await ctx.registry.add(repo, "Site");
    return { repo, ctx, store: await ctx.getFocusStore(), app: createAppCaller(ctx).focus };
  }

  it("start in the colleague's own clone, and are replaced when they are shared again", async () => {
    const { repo, store, app } = await openComputer();
    const worktree = join(sandbox.root, "tree");
    // The session works in a worktree and not in the registered clone. Sharing must still find the
    // project that the worktree belongs to.
    await git(repo, "worktree", "add", "-q", worktree);
    const setup = {
      workingProjectDir: worktree,
      mcpServers: [aServer({ command: "npx", args: ["-y", "x"] })],
    };
    const { id: sessionId } = await store.createFrom("Review", setup);
    await store.addNote(sessionId, { title: "Steps", kind: "checklist", text: "" });
    const note = (await store.get(sessionId))?.notes[0]?.id ?? "";
    await store.addChecklistItem(sessionId, note, "Look");
    // The session exists but isn't a template yet, so `prepareSharing` refuses it before anything
    // is sent.
    await expect(app.sharedTemplates.share({ sessionId })).rejects.toThrow(
      "Save it as a template before sharing it",
    );
    await store.saveAsTemplate(sessionId);
    // `update` is false because the session has no `sharedTemplateId` yet.
    expect(await app.sharedTemplates.preview({ sessionId })).toEqual({
      ...{ update: false, project: { slug: "site", name: "Site" }, removed: [] },
      mcp: [{ name: "db", run: "npx -y x" }],
    });
    const share = () => app.sharedTemplates.share({ sessionId });
    // Two clicks at once. The queue lets the second wait until the first has stored "t1" in the
    // session, so the second replaces "t1" and only one template exists.
    const [first, again] = await Promise.all([share(), share()]);
    expect([first.id, again.id, shared.size]).toEqual(["t1", "t1", 1]);
    // Plays a teammate who deletes the template. The session still refers to "t1", so the
    // replacement gets a 404, and sharing creates "t2".
    shared.clear();
    expect(await share()).toEqual({ id: "t2", removed: [] });

    // Claude gets the session's name, so the template's name must be cleaned.
    shared.set("t2", { ...shared.get("t2"), name: "Review\u{E0072}\n" });
    const other = await openComputer();
    const { templates } = await other.app.sharedTemplates.list();
    expect(templates).toMatchObject([{ id: "t2", name: "Review", valid: true, project: { slug: "site" } }]);
    // The template has an MCP server, but the user hasn't agreed to it, so the new session must
    // have none.
    const { id } = await other.app.sharedTemplates.use({ id: "t2", includeMcp: false });
    // The folder is the other computer's clone, found by the slug "site". The path of the worktree
    // was never shared. The checklist item starts as not done.
    expect(await other.store.get(id)).toMatchObject({
      ...{ name: "Review", workingProjectDir: other.repo, mcpServers: [], isTemplate: false },
      notes: [{ title: "Steps", items: [{ text: "Look", done: false }] }],
    });
    await other.app.sharedTemplates.remove({ id: "t2" });
    // `useSharedTemplate` fetches the list again, so it notices that the template is gone.
    await expect(other.app.sharedTemplates.use({ id: "t2", includeMcp: false })).rejects.toMatchObject({
      code: "NOT_FOUND",
      message: "This template is no longer shared",
    });
  });

  it("contain no invisible characters, and no line breaks in names", () => {
    const unseen = "\u{E0072}\u{E0075}\u{E006E}";
    // Parsing first fills in the defaults, as it does for a template from the cloud. `includeMcp`
    // is true so that the server's name is checked as well.
    const made = sessionFromTemplate(
      focusTemplatePayloadSchema.parse({
        ...{ v: 1, runtime: "claude", model: "opus", skills: [`a${unseen}\nb`] },
        frontloadedContext: `Be kind.${unseen}`,
        mcpServers: [{ name: `db${unseen}`, transport: "stdio" }],
        injections: [{ name: `Fix${unseen}`, body: `Fix the typo.${unseen}`, description: unseen }],
        notes: [{ title: `Steps${unseen}`, text: `One${unseen}`, items: [{ text: `Look${unseen}` }] }],
      }),
      { workingProjectDir: "", includeMcp: true, now: "", newId: () => "" },
    );
    // `JSON.stringify` doesn't escape these characters, so one search of the text finds them in
    // any field.
    expect(JSON.stringify(made)).not.toMatch(/[\u{E0000}-\u{E01EF}]/u);
    // The line break in the skill's name has become a space.
    expect(made).toMatchObject({ skills: ["a b"], injections: [{ body: "Fix the typo." }] });
  });

  it("show which of the user's variables their servers receive", async () => {
    const { store, app } = await openComputer();
    // Both headers use the same variable, but it must be named only once.
    const headers = { "X-A": variable("GITHUB_TOKEN"), "X-B": `Bearer ${variable("GITHUB_TOKEN")}` };
    // The second server gets one variable from its arguments and one from its environment.
    // Arguments are searched first, so HOME is listed before KEY.
    const mcpServers = [
      aServer({ name: "docs", transport: "http", url: "https://docs.example/mcp", headers }),
      aServer({ command: "npx", args: ["-y", "x", variable("HOME")], env: { K: variable("KEY") } }),
    ];
    const { id: sessionId } = await store.createFrom("Docs", { mcpServers });
    await store.saveAsTemplate(sessionId);
    await app.sharedTemplates.share({ sessionId });
    // The command shows the arguments but not the environment, so KEY appears only in the list of
    // variables.
    expect((await app.sharedTemplates.list()).templates[0]?.mcp).toEqual([
      { name: "docs", run: "https://docs.example/mcp (gets your GITHUB_TOKEN)" },
      { name: "db", run: `npx -y x ${variable("HOME")} (gets your HOME, KEY)` },
    ]);
  });

  it("from a newer version are listed, but can't be used", async () => {
    // Put straight into the cloud's map, because `shareTemplate` itself would refuse a payload
    // that the schema can't read.
    shared.set("n1", { name: "New", payload: { v: 2 } });
    const { app } = await openComputer();
    // One unreadable template doesn't make the whole list fail. It is shown without details.
    expect((await app.sharedTemplates.list()).templates).toMatchObject([
      { valid: false, model: null, mcp: [] },
    ]);
    await expect(app.sharedTemplates.use({ id: "n1", includeMcp: true })).rejects.toThrow(
      "This version of Plenara can't read the template. Update Plenara and try again.",
    );
  });

  it("aren't available without a team cloud", async () => {
    const { app } = await openComputer(false);
    // Listing gives an empty answer instead of an error.
    expect(await app.sharedTemplates.list()).toEqual({ enabled: false, templates: [] });
    // The cloud is required before the session is looked up, so no session "a" has to exist.
    await expect(app.sharedTemplates.share({ sessionId: "a" })).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
    });
  });
});
