/*
 * Drives the server's brain procedures through an in-process caller and checks what they return or
 * how they refuse. Before each test, the setup opens a team cloud for the test, points the
 * server's config at its URL and adds one project. A test then prepares the cloud, either by
 * editing the state in `cloud.brains` or by replacing the answer to one method and path, and calls
 * `app`. Some tests also read `cloud.brains` afterwards, to see what the calls left in the cloud.
 * `suggestBrain` is tested directly, with plain data.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox, openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { suggestBrain } from "./project-brains.js";

type App = ReturnType<typeof createAppCaller>;

let cloud: TeamCloud;
let app: App;
// The order matters: the sandbox needs the cloud's token and the config needs its URL, so the
// cloud opens first.
beforeEach(async () => {
  cloud = await openTeamCloud();
  openSandbox({ apply: true, env: { VOXBURY_API_TOKEN: cloud.token } });
  const config = {
    ...defaultConfig(),
    cloud: { enabled: true, workersUrl: `${cloud.url}/`, mcpTransport: "http" as const },
  };
  const ctx = createServerContext(config);
  app = createAppCaller(ctx);
  // The tests address this project as `shop`, and the first client brain test expects it to be
  // `onMachine`.
  await ctx.registry.add("", "Shop");
});

/**
 * `more` is spread last, so it can override a default such as `scope` as well as add fields like
 * `pinned`. Small numbers are enough for `created_at`, as the tests depend on the order only.
 */
const entry = (id: string, created_at: number, more = {}) => ({
  id,
  type: "fact",
  title: id,
  body: "",
  scope: "project",
  created_at,
  ...more,
});

// A suggestion needs one clear match. `acme-zen` fits two brains equally, so it gets none.
// `mueller-dental` shares only one of the two words in `mueller-bau`, and `schmidt-gmbh-co-kg`
// shares only the legal form `gmbh`. `acmeshop` shows that the client's name may also run straight
// into the next word.
it.each([
  ["acme-shop", "client-acme"],
  ["acmeshop", "client-acme"],
  ["client-x", null],
  // "relaunch" names the kind of work, not the client.
  ["relaunch-bistro", null],
  ["acme-zen", null],
  ["mueller-bau-website", "client-mueller-bau-gmbh"],
  ["mueller-dental", null],
  ["schmidt-gmbh-co-kg", null],
])("suggests for %s the client brain %s", (project, brain) => {
  // The linked project `relaunch-acme` gives the `relaunch-bistro` case its point: the two share a
  // word, and this must not lead to Acme.
  const brains = [
    { slug: "client-acme", name: "Acme", projects: ["relaunch-acme"] },
    { slug: "client-zen", name: "Zen", projects: [] },
    { slug: "client-mueller-bau-gmbh", name: "Müller Bau GmbH", projects: [] },
  ];
  expect(suggestBrain(project, brains)).toBe(brain);
});

it("refuses requests without a team cloud", async () => {
  const offline = createAppCaller(createServerContext(defaultConfig()));
  const refusal = { code: "FORBIDDEN", message: "The brain is not connected." };
  await expect(offline.brain.projects()).rejects.toMatchObject(refusal);
  await expect(offline.brain.scanStatus({ project: "shop" })).rejects.toMatchObject(refusal);
  await expect(offline.brainLog.sources()).rejects.toMatchObject(refusal);
});

describe("client brains", () => {
  beforeEach(() => {
    // The times 1 and 3 leave a gap for the client's entry with time 2, so a correct merge has to
    // interleave the two sources. The pinned entry accounts for `pinned: 1` in the project list.
    cloud.brains.memories.set("shop", [entry("a", 1), entry("c", 3, { pinned: 1 })]);
  });

  it("are created once, even if linking the project fails at first", async () => {
    // `times: 1` makes only the first link request fail, so the same call can succeed when it is
    // repeated.
    cloud.replace("PUT /api/projects/shop/client-brain", { status: 500, json: { error: "Oh" }, times: 1 });
    const input = { project: "shop", name: " Acme " };
    await expect(app.brain.createClientBrain(input)).rejects.toThrow(
      "The client brain Acme was created, but the project was not linked: Oh",
    );
    expect(await app.brain.createClientBrain(input)).toEqual({ slug: "client-acme" });
    // The exact comparison proves that the retry reused the brain from the failed attempt, and
    // that the spaces around the name were trimmed.
    expect(cloud.brains.brains).toEqual([{ slug: "client-acme", name: "Acme", projects: ["shop"] }]);
    expect(await app.brain.projects()).toMatchObject({
      projects: [{ slug: "shop", clientBrain: "client-acme", onMachine: true, syncSkerrow: true, pinned: 1 }],
      clientBrains: [{ slug: "client-acme", projects: ["shop"] }],
    });
  });

  it("show their entries among the project's, newest first", async () => {
    cloud.brains.brains.push({ slug: "acme", name: "Acme", projects: ["shop"] });
    cloud.brains.memories.set("acme", [entry("b", 2)]);
    const both = await app.brain.entries({ project: "shop", source: "both" });
    expect(both.entries.map(({ id, from }) => `${from} ${id}`)).toEqual([
      "project c",
      "client b",
      "project a",
    ]);
    expect(both.total).toBe(3);
    // The offset counts in the merged list: skipping `c` and `b` leaves `a`, while `total` still
    // counts all three.
    expect(await app.brain.entries({ project: "shop", source: "both", offset: 2 })).toMatchObject({
      entries: [{ id: "a" }],
      total: 3,
    });
    // One hit each from the project, the client brain and the organization. With the source
    // `client`, only `b` may remain, and `total` must be 1, not 3.
    const hits = [entry("a", 1), entry("b", 2, { project_slug: "acme" }), entry("o", 1, { scope: "org" })];
    cloud.replace("GET /api/projects/shop/memory/search", { json: { hits } });
    expect(await app.brain.entries({ project: "shop", source: "client", query: "x" })).toMatchObject({
      entries: [{ id: "b", from: "client" }],
      total: 1,
    });
  });
});

describe("the brain's log", () => {
  const path = "/api/brain-log/entries/e" as const;

  // The two 404 answers differ only in their text: a plain "Not found" is taken as a brain that
  // lacks the route, "Entry not found" as a missing entry.
  it.each([
    [{ status: 404, json: { error: "Not found" } }, "PRECONDITION_FAILED", "Your brain needs an update"],
    [{ status: 404, json: { error: "Entry not found" } }, "NOT_FOUND", "This entry is not in the brain"],
    [{ status: 403, json: { error: "Admins only" } }, "FORBIDDEN", "Admins only"],
    [{ drop: true }, "INTERNAL_SERVER_ERROR", "The team cloud could not be reached."],
  ])("explains the cloud's answer %j", async (reply, code, message) => {
    cloud.replace(`GET ${path}`, reply);
    await expect(app.brainLog.entry({ id: "e" })).rejects.toMatchObject({
      code,
      message: expect.stringContaining(message),
    });
  });

  it("reports that a change may have been made", async () => {
    // Without an answer to a POST, nobody knows whether the cloud applied it, so the message
    // differs from the one for a dropped GET. A 503 is an answer, so its own text is passed on.
    cloud.replace(`POST ${path}/allow`, { drop: true });
    await expect(app.brainLog.allowEntry({ id: "e" })).rejects.toMatchObject({
      code: "BAD_GATEWAY",
      message: expect.stringContaining("may or may not be done"),
    });
    cloud.replace(`POST ${path}/allow`, { status: 503, json: { error: "Busy" } });
    await expect(app.brainLog.allowEntry({ id: "e" })).rejects.toMatchObject({ message: "Busy" });
    cloud.replace(`POST ${path}/allow`, { status: 204 });
    await app.brainLog.allowEntry({ id: "e" });
  });

  it("reads all pages", async () => {
    // The first request has no `after` and gets the cursor `n`; the second page ends the loop with
    // `next: null`. The event `x` has no `allowed:` prefix and must be left out.
    cloud.handle("GET /api/brain-log/events", ({ query }) => ({
      json: query.after
        ? { events: [{ id: "allowed:2" }], next: null }
        : { events: [{ id: "allowed:1" }, { id: "x" }], next: "n" },
    }));
    expect(await app.brainLog.allowedFacts({ since: 0 })).toEqual(["1", "2"]);
  });

  it("shows people's names only to admins", async () => {
    expect(await app.brainLog.access()).toEqual({ isAdmin: false, people: [] });
    cloud.replace("GET /api/whoami", { json: { isAdmin: true } });
    cloud.replace("GET /api/members", { json: { members: [{ name: "Ana" }] } });
    expect(await app.brainLog.access()).toEqual({ isAdmin: true, people: ["Ana"] });
  });
});

describe("Load the Brain", () => {
  const setup: Parameters<App["brainLoad"]["save"]>[0] = {
    clientSlug: "",
    clientName: "Acme",
    sources: {
      geminiNotes: { enabled: false, folderIds: [] },
      drive: { folderIds: [], fileIds: [] },
      gmail: { labelIds: [], query: "" },
    },
    domains: ["acme.test"],
    agent: { agentId: "claude", model: null },
    schedule: "manual",
    backfillFrom: "2026-01-01",
    itemCap: 5,
    saveTo: null,
    projects: ["shop"],
  };
  const saved = () => app.brainLoad.save(setup);

  it("saves a setup with a new client brain, and doesn't create a second one after a failure", async () => {
    // The empty body offers no error text, so the message falls back to the status.
    cloud.replace("PUT /api/client-brains/client-acme/projects", { status: 500, json: {}, times: 1 });
    await expect(saved()).rejects.toThrow("HTTP 500");
    expect(await saved()).toMatchObject({ clientSlug: "client-acme" });
    expect(cloud.brains.brains).toHaveLength(1);
    expect(await app.brainLoad.list()).toMatchObject({
      enabled: true,
      configs: [{ clientSlug: "client-acme" }],
      runs: { "client-acme": [] },
      departments: [],
    });
    // The same setup with `saveTo: null` was accepted while the cloud had no departments. Once one
    // exists, a choice is required.
    cloud.brains.departments.push({ id: "sales", name: "Sales" });
    await expect(saved()).rejects.toThrow("Pick a department to save to.");
  });

  it("keeps changes that another window has made to a setup since it was opened", async () => {
    // `began` is the setup as it was when the window opened. It stays the same for all three
    // saves, so the later ones act like a window that hasn't seen the earlier changes.
    const { projects, ...began } = { ...setup, ...(await saved()) };
    const save = (change: object) => app.brainLoad.save({ ...began, ...change, projects, began });
    await save({ schedule: "daily", domains: ["acme.test", "theirs.test"] });
    // This save still sends the schedule `manual`, but that equals `began`, so the stored `daily`
    // survives. The domains added on both sides are combined.
    expect(await save({ itemCap: 9, domains: ["acme.test", "mine.test"] })).toMatchObject({
      ...{ schedule: "daily", itemCap: 9 },
      domains: ["acme.test", "mine.test", "theirs.test"],
    });
    // The cap began as 5 and is now stored as 9, so 7 would overwrite a change this window never
    // saw. A single value can't be merged like a list.
    await expect(save({ itemCap: 7 })).rejects.toMatchObject({ code: "CONFLICT" });
  });

  it("refuses a mail provider's domain, because it would match everybody's mails", async () => {
    // The capital letter checks that case is ignored in the comparison, while the message repeats
    // the domain as typed.
    const config = { ...setup, domains: ["acme.test", "Gmail.com"] };
    const sentence = "Gmail.com is a mail provider. Enter the person's address instead.";
    await expect(app.brainLoad.save(config)).rejects.toThrow(sentence);
    await expect(app.brainLoad.estimate({ config })).rejects.toThrow(sentence);
    // A full address at the same provider is accepted, since it matches one person.
    await app.brainLoad.save({ ...config, domains: ["ann@gmail.com"] });
  });

  it("says what is missing", async () => {
    await expect(app.brainLoad.estimate({ config: setup })).rejects.toThrow("Gmail is not connected.");
    await expect(app.brainLoad.syncNow({ clientSlug: "x" })).rejects.toThrow(
      "No Load the Brain setup for x.",
    );
    await expect(app.brainLoad.job({ jobId: "x" })).rejects.toThrow("No such job.");
    // With the brain switched off, `list` still answers, with `enabled: false`, whereas `runs` is
    // refused.
    cloud.brains.isOn = false;
    expect(await app.brainLoad.list()).toEqual({ enabled: false });
    await expect(app.brainLoad.runs({ clientSlug: "x" })).rejects.toMatchObject({ code: "FORBIDDEN" });
  });
});
