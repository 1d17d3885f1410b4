/*
 * Runs the jobs that bring this machine and the team cloud into line: project records and late
 * cards, requests for documentation, the upload of the retired tool's memory, and version reports.
 * Before each test a new sandbox and a new test cloud are opened and the list of logged lines is
 * emptied. The tests set up projects, change the cloud's answers where needed, run a job, and
 * compare the records, the requests or the lines.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { AppConfig } from "../../../common/records/config.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { openSandbox, openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import { DocsCloudClient } from "../../cloud/docs/docs-cloud-client.js";
import { BoardManager } from "../../store/board/board-manager.js";
import { cardInput } from "../../store/board/project.fixture.js";
import type { CloudAccess } from "../../store/context.js";
import { getCoworkRepoDir } from "../../store/paths.js";
import { changeMeta, readProjects } from "../../store/projects/project-metas.js";
import { ProjectRegistry } from "../../store/projects/project-registry.js";
import { startAppVersionReports } from "./app-version.js";
import { backfillCloudProjects } from "./cloud-projects.js";
import { backfillDocsPrewarm } from "./docs-prewarm.js";
import { backfillSkerrowMemory } from "./skerrow-memory.js";

let cloud: TeamCloud;
let config: AppConfig;
let lines: unknown[];
/**
 * This registry is created once, before there is a cloud. It takes a function, so that it gets the
 * address of the cloud that the current test has opened.
 */
const registry = new ProjectRegistry(async () => cloud.url);

beforeEach(async () => {
  openSandbox({ apply: true });
  cloud = await openTeamCloud();
  // The address alone isn't enough: without a token the config gives no usable cloud, and the jobs
  // would end before doing anything.
  vi.stubEnv("VOXBURY_API_TOKEN", cloud.token);
  // The address gets a slash at its end here, while the records are expected to contain
  // `cloud.url` without one. This covers the removal of the slash, on which the comparison with a
  // project's `cloudBrain` depends.
  config = {
    ...defaultConfig(),
    cloud: { enabled: true, workersUrl: `${cloud.url}/`, mcpTransport: "http" },
  };
  lines = [];
  // Both notices and warnings of the jobs arrive here, so a test can compare them in one list.
  vi.spyOn(console, "error").mockImplementation((line) => lines.push(line));
});

describe("backfillCloudProjects", () => {
  const other = "https://other.test";

  it("stores the cloud's address with the projects that it lists, and changes no others", async () => {
    cloud.addProject("listed");
    // Only `listed` may change, because the cloud lists it and it is synced but has no address
    // yet. `gone` stays synced although the cloud doesn't list it, `elsewhere` belongs to another
    // cloud and is skipped, and the last two were never marked as synced.
    for (const [slug, binding] of Object.entries<Pick<ProjectMeta, "cloudSynced" | "cloudBrain">>({
      listed: { cloudSynced: true },
      gone: { cloudSynced: true, cloudBrain: cloud.url },
      elsewhere: { cloudSynced: true, cloudBrain: other },
      local: { cloudSynced: false },
      undecided: {},
    })) {
      await registry.add("", slug);
      await changeMeta(slug, (meta) => void Object.assign(meta, binding));
    }
    await backfillCloudProjects(config);
    const bindings = (await readProjects()).map(({ slug, cloudSynced, cloudBrain }) => [
      slug,
      [cloudSynced, cloudBrain],
    ]);
    expect(Object.fromEntries(bindings)).toEqual({
      listed: [true, cloud.url],
      gone: [true, cloud.url],
      elsewhere: [true, other],
      local: [false, undefined],
      undecided: [undefined, undefined],
    });
  });

  it("sends only cards that were changed on a project's old board while the cloud's board was unavailable", async () => {
    const { cards } = cloud.addProject("shop");
    await registry.add("", "Shop");
    const board = new BoardManager("shop");
    // This card is created before the project is marked as synced, so it doesn't count as changed
    // without the cloud. None of the runs below sends it.
    await board.createCard(cardInput("Old"));
    await changeMeta(
      "shop",
      (meta) => void Object.assign(meta, { cloudSynced: true, cloudBrain: cloud.url }),
    );
    const { id } = await board.createCard(cardInput("Late"));
    const { id: later } = await board.createCard(cardInput("Later"));
    // Only one request is refused. `Late` is sent first and gets the refusal, then `Later` is
    // accepted, which gives one sent card and one that waits.
    const accept = cloud.replace("POST /api/projects/shop/cards", { status: 400, times: 1 });
    await backfillCloudProjects(config);
    const sent = "[cloud] sent 1 card(s) of shop that were changed without the team cloud";
    expect(lines).toEqual([sent, `[cloud] cards of shop wait for the team cloud: ${id}: HTTP 400`]);
    accept();
    // A colleague deletes a card that has been sent. It must stay deleted.
    expect(cards.splice(0).map((card) => card.id)).toEqual([later]);
    // `splice(0)` has just emptied the cloud's list, so the list now shows only what this run
    // sends: the waiting card, but not `Later` a second time.
    await backfillCloudProjects(config);
    expect(cards.splice(0).map((card) => card.id)).toEqual([id]);
    // No card waits any more, so nothing is sent, although the cloud's list is empty again.
    await backfillCloudProjects(config);
    expect(cards).toEqual([]);
  });

  it("attaches one of the program's own projects once the cloud has all its cards", async () => {
    const { cards } = cloud.addProject("cowork");
    // The program recognises this project by its folder, because the user may have a project with the same name.
    await registry.add(getCoworkRepoDir(), "Cowork");
    // The project's `cloudSynced` is still undefined, which is the condition for attaching it
    // without asking. A project with false would be left alone.
    const { id } = await new BoardManager("cowork").createCard(cardInput("First"));
    const synced = async () => (await registry.get("cowork"))?.cloudSynced;
    // This refusal lasts until `accept` is called. The failed upload throws before the record is
    // changed, so `cloudSynced` stays undefined and the next run tries again.
    const accept = cloud.replace("POST /api/projects/cowork/cards", { status: 400 });
    await backfillCloudProjects(config);
    expect([await synced(), lines]).toEqual([
      undefined,
      [`[backfill] attaching cowork failed: ${id}: HTTP 400`],
    ]);
    accept();
    await backfillCloudProjects(config);
    expect([await synced(), cards.map((card) => card.id)]).toEqual([true, [id]]);
  });

  it.each([
    ["refuses", { status: 500 }],
    ["answers with a sign-in page", { text: "<html>Sign in</html>" }],
    ["sends no list", { json: {} }],
  ])("changes nothing if the cloud %s", async (_, reply) => {
    await registry.add("", "site");
    await changeMeta(
      "site",
      (meta) => void Object.assign(meta, { cloudSynced: true, cloudBrain: cloud.url }),
    );
    // An error, a page that isn't JSON and an object in place of a list all count as no list. The
    // job then returns before it reads a project, so a broken answer isn't mistaken for a cloud
    // without projects.
    cloud.replace("GET /api/projects", reply);
    await backfillCloudProjects(config);
    expect(await registry.get("site")).toMatchObject({ cloudSynced: true });
  });
});

it("requests the documentation that projects need, for all of them or for one", async () => {
  for (const [slug, context7Keywords] of [
    ["a", ["react 18", " ", "vite"]],
    ["b", ["zod"]],
    ["c", []],
  ] as const) {
    await registry.add("", slug);
    await registry.updateMeta(slug, { context7Keywords: [...context7Keywords] });
  }
  const asked = () => cloud.requestsTo("POST /api/docs/resolve").map(({ body }) => body);
  cloud.handle("POST /api/docs/resolve", () => ({ json: { candidates: [] } }));
  expect(await backfillDocsPrewarm(config, { only: "b" })).toEqual({ projects: 1, requested: 1 });
  expect(asked()).toEqual([{ name: "zod" }]);
  cloud.replace("POST /api/docs/resolve", { status: 500, times: 1 });
  // `a` gives two requests, because its blank keyword is skipped, `b` gives one, and `c` has no
  // keywords and isn't counted. The one refused request is counted too and doesn't stop the
  // others. With the earlier request for `zod`, the cloud has received four.
  expect(await backfillDocsPrewarm(config)).toEqual({ projects: 2, requested: 3 });
  expect(asked()).toHaveLength(4);
  expect(await backfillDocsPrewarm(defaultConfig())).toEqual({ projects: 0, requested: 0 });

  // If the cloud doesn't answer, stop after the first request, because each further one would take half a minute.
  cloud.replace("POST /api/docs/resolve", { silent: true });
  const clientFactory = () => new DocsCloudClient({ workersUrl: cloud.url, apiToken: cloud.token }, 50);
  // `a` has two usable keywords, but the job gives up after the first, so it counts one project
  // and one request.
  expect(await backfillDocsPrewarm(config, { clientFactory })).toEqual({ projects: 1, requested: 1 });
});

it("uploads the retired tool's memory for the cloud's own projects, a few at a time", async () => {
  // Three of these five projects take part: `off` has the upload switched off, and `browsed` has
  // no folder on this machine.
  for (const slug of ["a", "b", "c", "off", "browsed"]) {
    await registry.add(slug === "browsed" ? "" : `/home/ann/${slug}`, slug);
    await registry.updateMeta(slug, { cloudSynced: true, syncSkerrow: slug !== "off" });
  }
  let running = 0;
  let most = 0;
  const sync = async ({ slug }: { slug: string }) => {
    // `running` is the number of uploads in progress, and `most` keeps its highest value. The wait
    // of 10 ms makes uploads overlap, so that a job that ignores `concurrency` would reach 3.
    most = Math.max(most, ++running);
    await new Promise((resolve) => setTimeout(resolve, 10));
    running--;
    // An upload can fail in two ways: `a` throws, and `b` returns an error with its counts. Both
    // are counted as failed, and neither keeps `c` from being uploaded.
    if (slug === "a") throw new Error("no folder");
    const error = slug === "b" ? "refused" : undefined;
    return { total: 2, sent: 1, enqueued: 1, deduped: 0, droppedByServer: 0, error };
  };
  expect(await backfillSkerrowMemory(config, { sync, concurrency: 2 })).toEqual({
    projects: 3,
    synced: 1,
    failed: 2,
  });
  expect(most).toBe(2);
  // The lines are sorted because uploads that run side by side may finish in any order.
  expect(lines.sort()).toEqual([
    "[backfill-skerrow] b: refused (1/2 snippets reached the server)",
    "[backfill-skerrow] c: 1/2 snippets sent, 1 queued, 0 already known",
    "[backfill-skerrow] done: 1/3 projects synced, 2 failed",
    "[backfill-skerrow] sync threw for a: no folder",
  ]);
});

it("keeps reporting the version, always to the current cloud", async () => {
  let access: CloudAccess | null = null;
  cloud.handle("POST /api/app-version", () => ({ json: {} }));
  // The first report is due at once, while `access` is still null, so it is skipped. Later ones
  // arrive only because the job asks for the cloud again each time instead of keeping the first
  // answer.
  const stop = startAppVersionReports(() => access, "1.2.3", 10);
  access = { workersUrl: `${cloud.url}/`, apiToken: cloud.token };
  const reports = () => cloud.requestsTo("POST /api/app-version");
  // More than one report shows that the timer repeats, here every 10 ms.
  await expect.poll(() => reports().length).toBeGreaterThan(1);
  stop();
  expect(reports()[0]?.body).toEqual({ version: "1.2.3" });
});
