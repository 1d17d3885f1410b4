/*
 * Creates one thing of each kind while the cloud loses the request or its answer, tries again if
 * that failed, and expects that the thing exists exactly once. All cases share one cloud and one
 * app, so each loss has words of its own, which the press sends as a title, name or id and the
 * count looks for. `keep` gives the cloud routes that add a row for each request, so that an
 * unprotected repeat shows up as a second row.
 */
import { beforeAll, describe, expect, it } from "vitest";
import type { ScopeMatch } from "../../common/records/scope.js";
import { type CloudRequest, type Route, savedScope, type TeamCloud } from "../../test/bench/index.js";
import { BrainLoadClient } from "../cloud/brain-load/brain-load-client.js";
import { MemoryCloudClient } from "../cloud/memory/memory-cloud-client.js";
import { loadOrgConnections } from "../store/cloud/org-connections.js";
import { createAppCaller } from "./app-router.js";
import { openCloudSite } from "./project/cloud/cloud-site.fixture.js";

type Row = Record<string, unknown>;

let cloud: TeamCloud;
let app: ReturnType<typeof createAppCaller>;
let projectId: string;
beforeAll(async () => {
  const site = await openCloudSite();
  cloud = site.cloud;
  app = createAppCaller(site.ctx);
  const cloudflare = { configured: true, config: { reviewBaseUrl: "https://review.test" }, secrets: {} };
  await loadOrgConnections(async () => ({ upstream: "live", connections: { cloudflare } }));
  // The name "Shop" gives the project the slug "shop", by which the lines below and the presses
  // address it.
  projectId = (await site.ctx.registry.add("", "Shop")).id;
  cloud.addProject("shop");
  await site.ctx.registry.updateMeta("shop", { cloudSynced: true });
  // The saved scope has no date note yet, so the note that "a new scope" writes can only come from
  // its press.
  cloud.scopes.set("shop", { scope: savedScope("shop", DOC), links: [], flags: [], match: NO_MATCH });
  // Like the team cloud, this adds a record for each request.
  keep("POST /api/projects/*/cards/*/comments", "GET /api/projects/*/cards/*/comments", (rows) => rows);
  keep("POST /templates", "GET /templates", (rows) => rows);
  keep("POST /admin/users", "GET /admin/users", (rows) => rows);
  keep("POST /api/projects/*/memory", "GET /api/projects/*/memory/search", (hits) => ({ hits }));
  cloud.handle("POST /admin/users/*/reissue", () => ({ json: { token: "second" } }));
  // Starts a run for each request, so two requests for the same site would leave two runs to
  // count.
  cloud.handle("POST /api/deploy-sites/*/restore", (_, siteId = "") => ({
    json: { run: cloud.deploys.start({ siteId, playbook: "restore" }) },
  }));
  // Adds a card for each request. The fixed id doesn't hide a repeat, because the count compares
  // titles.
  cloud.handle("POST /api/requests", ({ body }) => {
    const { title, description: prompt } = Object(body);
    const made = { column_id: "todo", position: 0, created_at: new Date().toISOString() };
    cloud.projects.get("shop")?.cards.push({ id: "asked", title, prompt, ...made });
    return { json: { cardId: "asked" } };
  });
});

/**
 * The rows that each POST route has received, for `keptWith` to count.
 */
const kept = new Map<Route, Row[]>();
/**
 * Makes `post` add a row for each request, and `get` list the rows in the form that `list` gives
 * them. Both handlers share one array, so a GET after a lost answer already shows the row that the
 * lost request made.
 */
function keep(post: Route, get: Route, list: (rows: Row[]) => unknown): void {
  const rows: Row[] = [];
  kept.set(post, rows);
  cloud.handle(post, ({ body }: CloudRequest) => {
    const made = new Date().toISOString();
    // Some of the cloud's times have no time zone.
    const bare = made.replace("T", " ").slice(0, 19);
    // The times follow the body's fields, so a request can't replace them, whereas an id or token
    // in the body would win over the one given here. `created_at` gets a form like "2030-01-01
    // 10:00:00", without milliseconds and zone.
    const row = { id: `${rows.length}`, token: "first", ...Object(body), created_at: bare, createdAt: made };
    rows.push(row);
    return { json: row };
  });
  cloud.handle(get, () => ({ json: list(rows) }));
}

const DOC = {
  milestones: [],
  items: [],
  exclusions: [],
  dateNote: null,
  projectStart: null,
  projectEnd: null,
};
const NO_MATCH: ScopeMatch = { verdict: "no_scope", itemIds: [], exclusionId: null, reason: "" };
const REQUEST = { title: "A map", description: "Of all shops", neededBy: "2027-02-01", requesterName: "Ann" };
/**
 * A function, because `cloud` has no value until `beforeAll` has run.
 */
const access = () => ({ workersUrl: cloud.url, apiToken: cloud.token });
const design = { projectSlug: "shop", designCardId: "abc12", version: 1, clientSlug: "acme" };

/**
 * One thing to create. `route` is the request that gets disturbed, `press` sends it with the given
 * words, and `count` tells how many things with these words exist. A count of undefined, for
 * example without the project, fails the test like a wrong number.
 */
interface Press {
  route: Route;
  press: (words: string) => Promise<unknown>;
  count: (words: string) => number | undefined;
}

/**
 * Looks into `kept` only when the count is taken, because `PRESSES` is built before `beforeAll`
 * fills the map.
 */
const keptWith = (route: Route, field: string) => (words: string) =>
  kept.get(route)?.filter((row) => row[field] === words).length;

/**
 * Everything that would exist twice if the user pressed its button again after a lost answer, and the cloud treated
 * that as a new request.
 */
const PRESSES: Record<string, Press> = {
  "a comment": {
    route: "POST /api/projects/*/cards/*/comments",
    press: (body) => app.board.addComment({ slug: "shop", cardId: "abc12", body, authorName: "Ann" }),
    count: keptWith("POST /api/projects/*/cards/*/comments", "body"),
  },
  "a reply to a client": {
    route: "POST /api/review-comments",
    press: (body) => app.review.reply({ ...design, body }),
    count: (words) => cloud.reviews.comments.filter(({ body }) => body === words).length,
  },
  "a review link": {
    route: "POST /api/review-sites",
    press: (name) => app.reviewSites.create({ url: "acme.example/a/", name, projectSlug: "shop" }),
    count: (words) => cloud.reviews.sites?.filter(({ name }) => name === words).length,
  },
  "a team template": {
    route: "POST /templates",
    press: (name) => app.teamTemplates.create({ name, prompt: "Test it" }),
    count: keptWith("POST /templates", "name"),
  },
  "a member": {
    route: "POST /admin/users",
    // Checks the token inside the press. An answer without one rejects with a message that lacks
    // the note about having worked anyway, so a request that was sent then fails the test.
    press: async (name) => expect(await app.adminUsers.create({ name })).toHaveProperty("token"),
    count: keptWith("POST /admin/users", "name"),
  },
  "a memory": {
    route: "POST /api/projects/*/memory",
    // Each press makes a new client, so what prevents a second record can't be something that the
    // first client object remembers.
    press: (title) =>
      new MemoryCloudClient(access()).save("shop", { type: "fact", title, body: "So", scope: "project" }),
    count: keptWith("POST /api/projects/*/memory", "title"),
  },
  "a WordPress site": {
    route: "PUT /api/wordpress-sites/*",
    press: (name) =>
      app.sites.upsert({ name, siteUrl: "https://acme.example", authMethod: "ssh-alias", sshAlias: "acme" }),
    count: (words) => cloud.sites.wordpress.filter(({ name }) => name === words).length,
  },
  "a column": {
    route: "POST /api/projects/*/columns",
    press: (title) => app.board.addColumn({ slug: "shop", title, position: 9 }),
    count: (words) => cloud.projects.get("shop")?.columns.filter(({ title }) => title === words).length,
  },
  "a link to the scope": {
    route: "POST /api/projects/*/sow/links",
    press: (ref) =>
      app.sow.link({ slug: "shop", itemId: "i1", kind: "card", ref, title: ref, source: "manual" }),
    count: (words) => cloud.scopes.get("shop")?.links.filter(({ ref }) => ref === words).length,
  },
  "a new scope": {
    route: "PUT /api/projects/*/sow",
    // Sends the same base version on both presses, as a page would that never learned of the first
    // save. If the first press was based on version 1 and the cloud has moved on to 2, the second
    // still sends 1.
    press: (dateNote) => {
      const baseVersion = cloud.scopes.get("shop")?.scope?.version ?? null;
      versions.set(dateNote, versions.get(dateNote) ?? baseVersion);
      const save = { baseVersion: versions.get(dateNote) ?? null, fileName: "a.md", confirmReplace: false };
      return app.sow.save({ slug: "shop", doc: { ...DOC, dateNote }, ...save });
    },
    // A project has one scope, so this can't count copies. It checks that the scope in place is
    // the one that the press sent.
    count: (words) => (cloud.scopes.get("shop")?.scope?.doc.dateNote === words ? 1 : 0),
  },
  "a request to the developers": {
    route: "POST /api/requests",
    press: (title) =>
      app.coworker.createDevRequest({
        ...{ ...REQUEST, title, targetProjectId: projectId, createTeamworkTask: false },
      }),
    count: (words) => cloud.projects.get("shop")?.cards.filter(({ title }) => title === words).length,
  },
  "a site's way back to the version before": {
    route: "POST /api/deploy-sites/*/restore",
    // The words serve as the site's id here, so the runs of one loss don't mix with those of
    // another.
    press: (siteId) => app.deploy.restore({ siteId }),
    count: (words) => cloud.deploys.runs.filter(({ siteId }) => siteId === words).length,
  },
  "a run that fills a client's brain": {
    route: "POST /api/projects/*/brain-load/runs",
    press: (client) => new BrainLoadClient(access()).startRun(client, "manual", null),
    count: (client) => cloud.brains.runs.filter(({ clientSlug }) => clientSlug === client).length,
  },
};
/**
 * The base version that the first press with a date note has used.
 */
const versions = new Map<string, number | null>();

/**
 * With `isDone`, the cloud carries out the request although the caller gets no good answer.
 * Without it, the request has no effect, and only the second press can create the thing.
 */
const LOSSES = {
  "its answer gets lost": { change: { isDone: true, drop: true }, isAwayAfter: false },
  "its answer is a failure": { change: { isDone: true, status: 504 }, isAwayAfter: false },
  "it never arrives": { change: { drop: true }, isAwayAfter: false },
  "its answer gets lost and the cloud is away": { change: { isDone: true, drop: true }, isAwayAfter: true },
};

describe.each(Object.entries(LOSSES))("when %s", (loss, { change, isAwayAfter }) => {
  it.each(Object.entries(PRESSES))(
    "%s exists once after the next press",
    async (_, { route, press, count }) => {
      // "its answer gets lost" becomes "its-answer-gets-lost", a form that can serve as a title, a
      // site's id and a client's slug alike.
      const words = loss.replaceAll(" ", "-");
      // While every GET fails, the app can't look up whether its request has worked. This ends
      // before the second press.
      const restore = isAwayAfter ? cloud.replace("GET /**", { status: 503 }) : () => undefined;
      // Disturbs just one request. A repeat, by the app itself or by the second press, meets the
      // normal route.
      cloud.replace(route, { ...change, times: 1 });
      // The cloud still has the requests of earlier cases, so only the increase tells whether this
      // press sent one.
      const before = cloud.requestsTo(route).length;
      const failure = await press(words).then(
        () => null,
        (error: Error) => error.message,
      );
      restore();
      // After a success, the user has no reason to press again, and the one press must have
      // created the thing.
      if (failure !== null) {
        const isSent = cloud.requestsTo(route).length > before;
        // The note must appear exactly if a request went out. Without one, nothing can have
        // worked.
        expect(failure.includes("It may have worked anyway.")).toBe(isSent);
        await press(words);
      }
      // Zero would mean that the thing got lost, and two that the second press made a copy.
      expect(count(words)).toBe(1);
    },
  );
});
