import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeAll, describe, expect, it, onTestFinished } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import {
  openClockify,
  openFennick,
  openGoogleAccount,
  openMarrowby,
  openSandbox,
  openTeamwork,
  type Replacement,
  type Route,
  type Sandbox,
} from "../../test/bench/index.js";
import { findTranscriptById } from "../agents/conversation/find-conversation.js";
import { createServerContext } from "../boot/create-server-context.js";
import { updateConfig } from "../store/config.js";
import { createAppCaller } from "./app-router.js";

let sandbox: Sandbox;
let app: ReturnType<typeof createAppCaller>;
/**
 * `replace` returns the function that ends the replacement.
 */
const services: { replace(route: Route, reply: Replacement): () => void }[] = [];

beforeAll(async () => {
  const [google, clockify, teamwork, marrowby, fennick] = await Promise.all([
    openGoogleAccount(),
    openClockify(),
    openTeamwork(),
    openMarrowby(),
    openFennick(),
  ]);
  services.push(google, clockify, teamwork, marrowby, fennick);
  sandbox = openSandbox({
    apply: true,
    forFile: true,
    env: { ...google.env, PLENARA_CLOCKIFY_API_URL: clockify.url },
  });
  google.connect(sandbox.dataDir, ["https://www.googleapis.com/auth/drive.readonly"]);
  const settings = {
    ...{ teamworkSiteUrl: teamwork.url, teamworkApiKey: "ada-key", clockifyApiKey: clockify.apiKey },
    ...{ marrowbyBaseUrl: marrowby.url, marrowbyApiToken: "ticket-token" },
    ...{ studioBaseUrl: fennick.url, studioToken: fennick.token },
    integrations: { teamwork: { enabled: true } },
  };
  // The same settings go into the stored config and into the context below, so code that reads
  // either one reaches the test services.
  await updateConfig((config) => void Object.assign(config, settings));
  const ctx = createServerContext({ ...defaultConfig(), ...settings });
  app = createAppCaller(ctx);
  await ctx.registry.add("", "Shop");
  // "shop" is the slug of the project that was added as "Shop" on the line above.
  await ctx.registry.updateMeta("shop", { teamworkTasklistId: 50 });
});

const projectId = 900;

/** Requests that must fail if the service does. An empty answer would make the user think that there is nothing. */
const READS: Record<string, () => Promise<unknown>> = {
  "Teamwork's projects": () => app.teamwork.listProjects(),
  "its tasklists": () => app.teamwork.listTasklists({ projectId }),
  "their tasks": () => app.teamwork.listTasksInTasklist({ tasklistId: 50 }),
  "found tasks": () => app.teamwork.searchTickets({ query: "Home" }),
  "tasks to import": () => app.integrations.listIssues({ slug: "shop", provider: "teamwork" }),
  "a project's stages": () => app.teamwork.listProjectStages({ projectId }),
  "a project's people": () => app.teamwork.listProjectUsers({ projectId }),
  "Clockify's projects": () => app.time.clockifyProjects(),
  "Marrowby's projects": () => app.marrowby.searchProjects({}),
  "its statuses": () => app.marrowby.projectStatuses({ projectKey: "SHOP" }),
  "its tickets": () => app.marrowby.issues({ projectKey: "SHOP" }),
  "its tags": () => app.marrowby.tags(),
  "the inbox": () => app.inbox.list({ maxResults: 10 }),
  "Gmail's labels": () => app.inbox.listLabels(),
  "unread mails": () => app.gmail.fetchUnread({ maxResults: 10 }),
  "a folder of Drive": () => app.drive.listFolder({ url: "folder-0123456789" }),
  "what the studio makes": () => app.studio.manifest(),
};

/**
 * The last case is the hardest to notice: the request itself succeeds, and only the body shows
 * that the answer didn't come from the service.
 */
const TROUBLES: [string, Replacement][] = [
  ["a refused key", { status: 401, json: { error: { message: "Unknown key" } } }],
  ["an outage", { status: 503, text: "Back soon" }],
  ["a cut connection", { drop: true }],
  ["a sign-in page with status 200", { text: "<html>Sign in to Airport Wi-Fi</html>" }],
];

describe.each(TROUBLES)("after %s", (_, reply) => {
  // Replaces every route of every service while `task` runs. The `finally` matters because the
  // tests share the services: without it, a failed task would leave them broken for the next test.
  const during = async <T>(task: () => Promise<T>): Promise<T> => {
    const restore = services.map((service) => service.replace("* /**", reply));
    try {
      return await task();
    } finally {
      for (const end of restore) end();
    }
  };

  it.each(Object.entries(READS))("a failure to read %s isn't mistaken for an empty list", async (_, read) => {
    // Must succeed while the services work. Otherwise a wrong setup could cause the rejection
    // below, and the test would pass for the wrong reason.
    await read();
    // Asks for a message with at least two words: "Unknown key" matches, a bare code such as
    // "ECONNRESET" doesn't.
    await expect(during(read)).rejects.toThrow(/\w \w/);
  });

  it("no tracker's key is reported as valid", async () => {
    const states = await during(() =>
      Promise.all(
        (["teamwork", "clockify", "marrowby"] as const).map((tracker) => app.time.trackerStatus({ tracker })),
      ),
    );
    // Both states are accepted, because the troubles range from a refused key to a cut connection.
    for (const { state } of states) expect(["refused", "unreachable"]).toContain(state);
    expect((await during(() => app.integrations.readiness())).teamwork.ok).toBe(false);
  });

  it("a mail that couldn't be read isn't reported as empty", async () => {
    // Unlike the reads above, this call resolves during the trouble, so the test inspects its
    // answer instead of expecting a rejection.
    const { inference, ...answer } = await during(() => app.inbox.inferTask({ threadId: "t1" }));
    expect(inference).toBeNull();
    expect(answer).not.toMatchObject({ error: expect.stringContaining("no readable messages") });
  });
});

describe("what Claude stores on this machine", () => {
  const project = { slug: "shop" };
  it.each<[string, string, () => Promise<unknown>]>([
    ["skills", ".claude/skills", () => app.board.listAvailableSkills(project)],
    ["commands", ".claude/commands", () => app.board.listAvailableCommands(project)],
    ["MCP servers", ".claude.json", () => app.board.listAvailableMcps(project)],
    ["conversations", ".claude/projects", () => findTranscriptById("talk")],
  ])("%s that can't be read aren't mistaken for none", async (_, name, read) => {
    await read();
    const path = join(sandbox.home, name);
    mkdirSync(dirname(path), { recursive: true });
    // One broken file suits all four cases: where a folder is expected, a file can't be listed,
    // and as .claude.json, "{" is incomplete JSON.
    writeFileSync(path, "{");
    onTestFinished(() => rmSync(path));
    await expect(read()).rejects.toThrow(`${path} could not be read`);
  });
});
