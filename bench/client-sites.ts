/*
 * Measures work on the sites of clients: listing many of them, starting an update of one with a
 * long history, and the stops of the server during such a start. Each measurement first joins a
 * site to a local team cloud and registers the deployed sites there, and only then starts the
 * server. The listing is compared with a direct request to the registry, the update with a shallow
 * clone by git.
 */
import { randomBytes } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type CloudReply, listenOnLoopback } from "../test/bench/cloud-http.js";
import { makeRepo, openDesignHost, openTeamCloud, type TeamCloud } from "../test/bench/index.js";
import { runProgram } from "../test/bench/program.js";
import type { Site } from "../test/flows/session-server.js";
import { startWatchedServer } from "./loop-stops.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { apiOf, run, withSite } from "./site.js";

const SITES = 400;
const INSTALLS = 60;
const SILENT = 5;
const READS = 31;
const VERSIONS = 10;
const VERSION_BYTES = 30_000_000;
const STARTS = 5;
const SETTLING_MS = 5_000;

async function joinTeam({ sandbox }: Site): Promise<TeamCloud> {
  const cloud = await openTeamCloud();
  await openDesignHost(cloud);
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  // Stores the address and token of the cloud in the settings, which is why callers join the team
  // before they start a server.
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  return cloud;
}

function listing(): Promise<Measured> {
  return withSite(async (site) => {
    const cloud = await joinTeam(site);
    // Covers /site-0 to /site-4. They are among the first 60 sites, the ones that get an address
    // on this web server, so SILENT must not exceed INSTALLS.
    const silent = new Set(Array.from({ length: SILENT }, (_, at) => `/site-${at}/wp-json/`));
    const web = await listenOnLoopback(
      async ({ path }): Promise<CloudReply> => (silent.has(path) ? { silent: true } : { json: {} }),
    );
    for (let at = 0; at < SITES; at++) {
      const row = { id: String(at), name: `Site ${at}`, clientSlug: `client-${at}`, status: "deployed" };
      // Sites 0 to 59 are WordPress installs, and the other 340 have only a folder in a
      // repository.
      if (at >= INSTALLS) cloud.sites.deployed.push({ ...row, repoPath: `clients/c/${at}` });
      else {
        // The entry in the WordPress list below carries the same id, which joins the two records.
        cloud.sites.deployed.push({ ...row, platform: "wordpress", wpSiteId: String(at) });
        const login = { wpUsername: "ann", wpAppPassword: "secret" };
        const siteUrl = `${web.url}/site-${at}`;
        cloud.sites.wordpress.push({ id: String(at), name: row.name, siteUrl, ...login });
      }
    }
    const { api } = await site.serve();
    // The sync and one listing run before the clock, so the runs measure a repeated listing and
    // not the first.
    await api.sites.syncRiroraz.mutate();
    await api.coworker.listDeployedSites.query();
    const headers = { authorization: `Bearer ${cloud.token}` };
    const measured = await compareTimes(
      READS,
      async () => (await fetch(`${cloud.url}/api/deployed-sites`, { headers })).json(),
      () => api.coworker.listDeployedSites.query(),
    );
    await web.close();
    return measured;
  });
}

/** Creates a site whose git history is ten times as large as its files. */
async function makeLargeSite({ sandbox }: Site, cloud: TeamCloud): Promise<string> {
  const web = await makeRepo({ sandbox, origin: true, at: join(sandbox.home, "web") });
  writeFileSync(join(web, "index.html"), "Acme\n");
  for (let version = 0; version < VERSIONS; version++) {
    // Random bytes neither compress nor resemble the version before, so git must keep all ten in
    // full. The checkout holds only the last: 30 MB of film against 300 MB of history.
    writeFileSync(join(web, "film.mp4"), randomBytes(VERSION_BYTES));
    await run("git", ["add", "--all"], { cwd: web });
    await run("git", ["commit", "--quiet", "--message=Version"], { cwd: web });
  }
  // The clones are made from origin, so the history has to arrive there.
  await run("git", ["push", "--quiet", "origin", "HEAD"], { cwd: web });
  const { stdout } = await run("git", ["remote", "get-url", "origin"], { cwd: web });
  // Git ignores --depth when it clones from a plain local path. With a file address it honours the
  // depth, and the comparison stays a shallow clone.
  const repo = `file://${stdout.trim()}`;
  const facts = { name: "Acme", clientSlug: "acme", status: "deployed", repoPath: "." };
  // The id is the one that UPDATE asks for.
  cloud.sites.deployed.push({ id: "1", repo, ...facts });
  return repo;
}

const UPDATE = { siteId: "1", instructions: "reply: Done." };

function starting(): Promise<Measured> {
  return withSite(async (site) => {
    const repo = await makeLargeSite(site, await joinTeam(site));
    const { api } = await site.serve();
    let clones = 0;
    // Git refuses to clone into a folder that already has content, so every run counts up to a new
    // one.
    return compareTimes(
      STARTS,
      () =>
        run("git", ["clone", "--quiet", "--depth", "1", repo, join(site.sandbox.root, `clone-${clones++}`)]),
      async () => {
        const { cardId } = await api.coworker.startSiteUpdate.mutate(UPDATE);
        // An answer without a card means that nothing was started, and its time would be
        // worthless.
        if (!cardId) throw new Error("The update did not start.");
      },
    );
  });
}

function stopsWhilePulling(): Promise<Measured> {
  return withSite(async (site) => {
    await makeLargeSite(site, await joinTeam(site));
    const server = await startWatchedServer(site.sandbox);
    const start = () => apiOf(server).coworker.startSiteUpdate.mutate(UPDATE);
    // One start goes unmeasured, and the pause lets the work it set off come to rest, so that the
    // stops counted from begin belong to the second start.
    await start();
    await sleep(SETTLING_MS);
    const begin = Date.now();
    await start();
    return server.longestStops(begin);
  });
}

export const clientSiteRows: readonly Row[] = [
  {
    path: "listing 400 client sites, five of them silent",
    tool: "the registry's own answer",
    unit: "ms",
    aim: { more: 50 },
    measure: listing,
  },
  {
    path: "starting an update of a site with 300 MB of history",
    tool: "git clone --depth 1",
    unit: "ms",
    aim: { times: 1.3 },
    measure: starting,
  },
  {
    path: "longest stop while such a site is fetched",
    tool: "an idle process",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stopsWhilePulling,
  },
];
