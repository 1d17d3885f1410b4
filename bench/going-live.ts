/*
 * Compares the steps that put a site live with command-line tools or plain requests that do the
 * same work, and takes the server's longest stops during such a run. `withTeam` gives each
 * measurement its own team and closes the sandboxes afterwards. Within it, `fillSite` or
 * `openShop` prepares files or pages, and then a server starts on the team's machine. Deploy runs
 * live in `team.cloud.deploys`: a measurement moves a run to a step with `skipTo` or sets that
 * step back to pending, and `deploy.runNext` makes the server carry it out.
 */
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { openLiveSites } from "../test/bench/live-sites.js";
import { listOpenSandboxes, openSandbox } from "../test/bench/sandbox.js";
import { type DesignTeam, openDesignTeam } from "../test/flows/design-machine.fixture.js";
import { startWatchedServer } from "./loop-stops.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { apiOf, run } from "./site.js";

const FILES = 800;
/**
 * 800 files of this size make the 200 MB that the row for staging names.
 */
const FILE_BYTES = 250_000;
const PAGES = 500;
/**
 * With eight requests at a time, 500 pages take 63 turns of 50 ms, so neither side can finish in
 * much less than 3.2 seconds.
 */
const PAGE_MS = 50;
const SITES = 400;
const OWN_REPOS = 100;
const RUNS = 3;
const SITE = { id: "7", name: "Acme", repoPath: "clients/acme/site", status: "deployed" };
const OUTPUT = `${SITE.repoPath}/output`;

/**
 * Runs `work` with a new team that has `SITE` among its sites and a user who may deploy. Returns
 * what `work` returns.
 */
async function withTeam<T>(work: (team: DesignTeam) => Promise<T>): Promise<T> {
  openSandbox();
  try {
    const team = await openDesignTeam();
    team.host.sites.push(SITE);
    team.cloud.documents.set("/api/whoami", { name: "Pat", canDeploySites: true });
    return await work(team);
  } finally {
    // Closes the sandboxes even if `work` throws. A failure to close is swallowed, so that it
    // neither keeps the others open nor replaces the error of `work`.
    for (const sandbox of listOpenSandboxes()) await sandbox.close().catch(() => undefined);
  }
}

/** Adds a site to the shared repository. Returns the clone in which the bare tools are measured. */
async function fillSite({ github }: DesignTeam, folder: string, fileBytes = FILE_BYTES): Promise<string> {
  const clone = join(folder, "by-hand");
  await run("git", ["clone", "--quiet", github.repo, clone]);
  const output = join(clone, OUTPUT);
  mkdirSync(output, { recursive: true });
  writeFileSync(join(output, "index.html"), "<h1>Acme</h1>");
  // Random bytes don't compress, so the tools have to move the full size. Counting from 1 leaves
  // room for `index.html`, which makes 800 files in all.
  for (let at = 1; at < FILES; at += 1) writeFileSync(join(output, `${at}.png`), randomBytes(fileBytes));
  await run("git", ["add", "--all"], { cwd: clone });
  await run("git", ["commit", "--quiet", "--message=Site"], { cwd: clone });
  await run("git", ["push", "--quiet", "origin", "HEAD:main"], { cwd: clone });
  return clone;
}

/**
 * Gets the clone as `$1` and the output folder as `$2`. Removes the results of the previous round
 * first, because `mkdir` would fail on an existing folder and end the script. The results lie
 * beside the clone, so its working tree stays unchanged.
 */
const STAGE_BY_HAND = `
set -e
cd "$1"
git fetch --quiet origin
rm -rf ../staged ../site.tar
mkdir ../staged
git archive --format=tar -o ../site.tar HEAD -- "$2"
tar -xf ../site.tar -C ../staged
find ../staged -type f -print0 | xargs -0 sha256sum > ../digests
`;

function staging(): Promise<Measured> {
  return withTeam(async (team) => {
    const machine = await team.openMachine();
    const clone = await fillSite(team, machine.sandbox.root);
    const { api } = await machine.serve();
    const stage = async () => {
      // Each round needs a run of its own, placed at the step `fetch`.
      const { id: runId } = team.cloud.deploys.start({ siteId: SITE.id });
      team.cloud.deploys.skipTo(runId, "fetch");
      const start = performance.now();
      // The two calls carry out `fetch` and `stage`.
      for (let step = 0; step < 2; step += 1) await api.deploy.runNext.mutate({ runId });
      const time = performance.now() - start;
      // Cancelling comes after the time is taken, so it doesn't count.
      await api.deploy.cancel.mutate({ runId });
      return time;
    };
    // The first run isn't measured, so that work done only once doesn't count.
    await stage();
    return compareTimes(RUNS, () => run("sh", ["-c", STAGE_BY_HAND, "by-hand", clone, OUTPUT]), stage);
  });
}

function uploading(): Promise<Measured> {
  return withTeam(async (team) => {
    const { cloud } = team;
    const machine = await team.openMachine();
    const output = join(await fillSite(team, machine.sandbox.root), OUTPUT);
    const { api } = await machine.serve();
    const { id: runId } = cloud.deploys.start({ siteId: SITE.id });
    cloud.deploys.skipTo(runId, "fetch");
    // Carries out `fetch`, `stage` and a first `upload`, so that the rounds below can repeat the
    // upload alone.
    for (let step = 0; step < 3; step += 1) await api.deploy.runNext.mutate({ runId });
    cloud.handle("PUT /by-hand/*", () => ({ json: {} }));
    return compareTimes(
      RUNS,
      async () => {
        // The four uploads share one iterator. Each takes the next name when it is free, so no
        // file is sent twice in a round and a slow one doesn't hold up the rest.
        const names = readdirSync(output).values();
        const headers = { authorization: `Bearer ${cloud.token}` };
        const upload = async () => {
          for (const name of names) {
            const body = readFileSync(join(output, name));
            // Reads the answer to its end, so that the connection is free for the next request.
            await (
              await fetch(`${cloud.url}/by-hand/${name}`, { method: "PUT", headers, body })
            ).arrayBuffer();
          }
        };
        await Promise.all(Array.from({ length: 4 }, upload));
      },
      async () => {
        // Setting the step back makes the server repeat the upload in the same run.
        cloud.deploys.step(runId, "upload").status = "pending";
        await api.deploy.runNext.mutate({ runId });
        // A step that fails early would otherwise count as a fast one.
        if (cloud.deploys.step(runId, "upload").status !== "passed") throw new Error("not uploaded");
      },
    );
  });
}

const HOME = "https://shop.example/";

/**
 * Serves a shop of 500 pages, the home page and 499 numbered ones, which each answer with `page`
 * after a delay. The sitemap lists only the numbered pages. Callers can still replace a page in
 * `sites.pages`, as `stops` does with the home page.
 */
async function openShop(page: string) {
  const sites = await openLiveSites({ names: ["shop.example", "www.shop.example"] });
  const urls = Array.from({ length: PAGES - 1 }, (_, at) => `${HOME}${at}`);
  for (const url of [HOME, ...urls])
    sites.pages[url] = (_, response) => void setTimeout(() => response.end(page), PAGE_MS);
  sites.pages[`${HOME}sitemap.xml`] = urls.map((url) => `<url><loc>${url}</loc></url>`).join("");
  return { sites, urls: [HOME, ...urls] };
}

function checking(): Promise<Measured> {
  return withTeam(async (team) => {
    const { sites, urls } = await openShop("<p>Page</p>".repeat(5_000));
    const machine = await team.openMachine();
    // Comes before the server starts, because a process gets its environment at its start.
    Object.assign(machine.sandbox.env, sites.env);
    const { api } = await machine.serve();
    const { deploys } = team.cloud;
    const { id: runId } = deploys.start({ siteId: SITE.id, playbook: "wordpress", domain: "shop.example" });
    deploys.skipTo(runId, "checks");
    // curl needs an `output` for each `url`, so both lines are repeated for every page.
    const config = urls.map((url) => `url = ${url}\noutput = /dev/null\n`).join("");
    const { places } = JSON.parse(sites.env.PLENARA_TEST_NETWORK ?? "");
    // Leads the connections for the shop to the local port that serves its pages, while curl keeps
    // the shop's name in its requests.
    const to = ["--insecure", "--connect-to", `shop.example:443:127.0.0.1:${places["203.0.113.7:443"]}`];
    return compareTimes(
      RUNS,
      () => feed("curl", ["--silent", "--parallel", "--parallel-max", "8", ...to, "--config", "-"], config),
      async () => {
        deploys.step(runId, "checks").status = "pending";
        await api.deploy.runNext.mutate({ runId });
      },
    );
  });
}

/**
 * Runs `command` with `input` on its standard input, so that 500 addresses needn't be passed as
 * arguments. Its output is discarded, so a full pipe can't block it. Rejects if the process can't
 * be started.
 */
function feed(command: string, args: readonly string[], input: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { stdio: ["pipe", "ignore", "ignore"] });
    child.on("error", reject);
    child.on("exit", () => resolve());
    child.stdin.end(input);
  });
}

/**
 * `$1` is the number of repositories. `xargs` puts each number in place of `@` and keeps up to
 * eight shells running, which make two calls each. 100 repositories thus take 200 calls after the
 * check of the login.
 */
const ASK_BY_HAND = `
gh auth status
seq "$1" | xargs -P 8 -I @ sh -c '
  gh api repos/acme/site-@ --jq .permissions.pull
  gh api repos/acme/site-@/contents/output/index.html --silent
'
`;

function askingForAccess(): Promise<Measured> {
  return withTeam(async (team) => {
    const machine = await team.openMachine();
    // Only access is asked for here, so one byte per image is enough.
    const clone = await fillSite(team, machine.sandbox.root, 1);
    for (let at = 1; at <= OWN_REPOS; at += 1) {
      const repo = await team.github.addRepo(`acme/site-${at}`);
      // The output folder at the root is committed once, before the first of these pushes, so all
      // 100 repositories get it. The shared repository was pushed earlier and doesn't have it.
      if (at === 1) {
        mkdirSync(join(clone, "output"));
        writeFileSync(join(clone, "output/index.html"), "");
        await run("git", ["add", "--all"], { cwd: clone });
        await run("git", ["commit", "--quiet", "--message=Own"], { cwd: clone });
      }
      await run("git", ["push", "--quiet", repo, "HEAD:main"], { cwd: clone });
    }
    const rows = Array.from({ length: SITES }, (_, at) => ({ ...SITE, id: `${at}` }));
    // Rows 1 to 100 get a repository of their own. Row 0 and rows 101 to 399 stay in the shared
    // one, which makes 300.
    for (let at = 1; at <= OWN_REPOS; at += 1)
      Object.assign(rows[at] ?? {}, { repo: `acme/site-${at}`, repoPath: "." });
    team.host.sites.splice(0, 1, ...rows);
    const siteIds = rows.map(({ id }) => id);
    let user = 0;
    const { api } = await machine.serve();
    return compareTimes(
      RUNS,
      () => run("sh", ["-c", ASK_BY_HAND, "by-hand", String(OWN_REPOS)], { env: machine.sandbox.env }),
      async () => {
        // The server caches the answers for each user, so every round needs a new user.
        user += 1;
        team.cloud.documents.set("/api/whoami", { name: `${user}`, canDeploySites: true });
        const access = await api.deploy.rowAccess.query({ siteIds });
        // An unknown answer may come faster than a real one, so each check must have passed for
        // the time to count.
        const isKnown = Object.values(access).every((checks) =>
          checks.every(({ status }) => status === "passed"),
        );
        if (!isKnown) throw new Error("access is unknown");
      },
    );
  });
}

/** Measures the longest stops while a site with large files and pages goes live and is checked. */
function stops(): Promise<Measured> {
  return withTeam(async (team) => {
    const { sites } = await openShop("<div class=a><img src=a>".repeat(10_000));
    // Replaces the home page with five million characters of tags that never close, a hard case
    // for code that reads HTML.
    sites.pages[HOME] = "<img ".repeat(1_000_000);
    const machine = await team.openMachine();
    Object.assign(machine.sandbox.env, sites.env);
    const clone = await fillSite(team, machine.sandbox.root, 1_000);
    const large = join(clone, OUTPUT, "film");
    mkdirSync(large);
    // Twelve files of 25 MB add 300 MB, so that handling a large file in one piece would show as a
    // stop.
    for (let at = 0; at < 12; at += 1) writeFileSync(join(large, `${at}.mp4`), randomBytes(25_000_000));
    // This page has 50 forms and 250,000 links, about 4.5 MB on a single line.
    writeFileSync(
      join(large, "long.html"),
      "<form action=/a></form>".repeat(50) + "<a href=b>Text</a>".repeat(250_000),
    );
    await run("git", ["add", "--all"], { cwd: clone });
    await run("git", ["commit", "--quiet", "--message=Films"], { cwd: clone });
    await run("git", ["push", "--quiet", "origin", "HEAD:main"], { cwd: clone });
    const server = await startWatchedServer(machine.sandbox);
    const api = apiOf(server);
    const { deploys } = team.cloud;
    const hosted = deploys.start({ siteId: SITE.id }).id;
    const relaunch = deploys.start({ siteId: SITE.id, playbook: "wordpress", domain: "shop.example" }).id;
    // This first step and the five seconds of rest lie before `begin`, so stops during them don't
    // count.
    await api.deploy.runNext.mutate({ runId: hosted });
    await sleep(5_000);
    const begin = Date.now();
    for (const key of ["fetch", "stage", "upload"]) {
      deploys.skipTo(hosted, key);
      await api.deploy.runNext.mutate({ runId: hosted });
      // A failed step would do less work and could hide a stop, so each has to pass.
      if (deploys.step(hosted, key).status !== "passed") throw new Error(`${key} failed`);
    }
    deploys.skipTo(relaunch, "checks");
    await api.deploy.runNext.mutate({ runId: relaunch });
    return server.longestStops(begin);
  });
}

/**
 * "Uploading them" refers to the files of the row before it, so these two must stay in this order.
 */
export const goingLiveRows: readonly Row[] = [
  {
    path: `fetching and staging a site of ${FILES} files, 200 MB`,
    tool: "git archive, tar and sha256sum",
    unit: "ms",
    aim: { times: 1.5 },
    measure: staging,
  },
  {
    path: "uploading them",
    tool: "the same requests, four at a time",
    unit: "ms",
    aim: { times: 1.2 },
    measure: uploading,
  },
  {
    path: `checking ${PAGES} live pages`,
    tool: "curl with eight at a time",
    unit: "ms",
    aim: { times: 1.3 },
    measure: checking,
  },
  {
    path: `who may deploy ${SITES} sites`,
    tool: "the same calls of gh, eight at a time",
    unit: "ms",
    aim: { times: 1.2 },
    measure: askingForAccess,
  },
  {
    path: "longest stop while a site goes live",
    tool: "an idle process",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stops,
  },
];
