/*
 * Checks how a site's deployment runs step by step, through the API of real servers that share one
 * test cloud. Each call of `runNext` carries out one step, so the number of calls before a check
 * decides which step it looks at. The tests cover a second machine that takes over an upload, a
 * cancel during an upload, and the comparison of a relaunched site with its old pages. The cloud's
 * `deploys` holds the state of the runs, and the tests also change it directly, to end a lease or
 * to skip steps.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeText } from "../../server/sites/repo/design-repo.fixture.js";
import { git, openLiveSites } from "../bench/index.js";
import { type DesignMachine, type DesignTeam, openDesignTeam } from "./design-machine.fixture.js";

const SITE = { id: "7", name: "Acme", repoPath: "clients/acme/site", status: "deployed" };

async function openTeam(): Promise<DesignTeam> {
  const team = await openDesignTeam();
  team.host.sites.push(SITE);
  // Pat is the name that a colleague later reads in "Running on Pat's machine."
  team.cloud.documents.set("/api/whoami", { name: "Pat", canDeploySites: true });
  await pushPage(team, "One");
  return team;
}

/**
 * Publishes a new version of the site's only page on the main branch. The text also names the
 * clone's folder, such as `work-One`, so each text can be used only once per team: git doesn't
 * clone into a folder that has files.
 */
async function pushPage({ github }: DesignTeam, text: string): Promise<void> {
  const work = join(github.repo, "..", `work-${text}`);
  await git(github.repo, "clone", "--quiet", github.repo, work);
  await writeText(join(work, SITE.repoPath, "output", "index.html"), text);
  await git(work, "add", "--all");
  await git(work, "commit", "--quiet", "-m", text);
  await git(work, "push", "--quiet", "origin", "HEAD:main");
}

/**
 * Throws if the folder doesn't exist, so call it only after a step has created it.
 */
const scratchOf = ({ sandbox }: DesignMachine) => readdirSync(join(sandbox.dataDir, "deploy-scratch"));

it("continues a run with the same files on a colleague's machine if the first machine is gone", async () => {
  const team = await openTeam();
  const { cloud } = team;
  const { deploys } = cloud;
  cloud.tokens.add("token-of-ann");
  deploys.people.set("token-of-ann", "Ann");
  const pat = await (await team.openMachine()).serve();
  const second = await team.openMachine("token-of-ann");
  const ann = await second.serve();

  const start = { siteId: SITE.id, playbook: "hosting", environment: "staging" } as const;
  const { id: runId } = await pat.api.deploy.start.mutate(start);
  const next = (machine: typeof pat) => machine.api.deploy.runNext.mutate({ runId });
  // These steps check the access, the design's source, the files and the forms. This site has no forms.
  for (let step = 0; step < 4; step += 1) expect(await next(pat)).toMatchObject({ message: null });

  // Uploads get no answer until `hold` is called, which keeps Pat's step open.
  const hold = cloud.replace("PUT /api/deploy-runs/*/files/**", { silent: true });
  // The `catch` is attached at once, because the call fails when the server is killed further
  // down. Without it, that would be an unhandled rejection.
  const cut = next(pat).catch(() => "cut");
  // Ann may ask only after Pat's upload has begun. Otherwise she could get the step herself.
  await expect.poll(() => cloud.requestsTo("PUT /api/deploy-runs/*/files/**").length).toBe(1);
  expect((await next(ann)).message).toBe("Running on Pat's machine.");
  await pat.server.kill();
  expect(await cut).toBe("cut");
  hold();
  // The repository now has "Two", but the run began with "One". The check of the uploaded bytes
  // below shows that Ann continues with the files of the run, not with the newest ones.
  await pushPage(team, "Two");
  // Ends the lease of the killed machine now, so the test needn't wait for it to run out. Ann's
  // upload is then the second attempt at this step.
  deploys.step(runId, "upload").leaseUntil = new Date().toISOString();
  expect((await next(ann)).message).toBeNull();
  expect(deploys.step(runId, "upload")).toMatchObject({ status: "passed", actorName: "Ann", attempts: 2 });
  expect(Buffer.from(deploys.files.get(runId)?.get("index.html")?.bytes ?? []).toString()).toBe("One");
  // Close this place before the first one. Otherwise the test's process keeps the environment of the first one.
  await second.sandbox.close();
});

it("ends a run at once if the user cancels it during the upload, and deletes its files", async () => {
  const team = await openTeam();
  const machine = await team.openMachine();
  const { api } = await machine.serve();
  const { deploys } = team.cloud;
  const { id: runId } = deploys.start({ siteId: SITE.id });
  for (let step = 0; step < 4; step += 1) await api.deploy.runNext.mutate({ runId });
  // The four steps have left one folder for this run. It has to be there now, or the empty list
  // after the cancel would prove nothing.
  expect(scratchOf(machine)).toEqual([`deploy-${runId}`]);
  // This is never undone, so the upload can't end by an answer from the cloud, only by the cancel.
  team.cloud.replace("PUT /api/deploy-runs/*/files/**", { silent: true });
  const upload = api.deploy.runNext.mutate({ runId });
  await expect.poll(() => team.cloud.requestsTo("PUT /api/deploy-runs/*/files/**").length).toBe(1);
  await api.deploy.cancel.mutate({ runId });
  expect((await upload).message).toBe("The run is cancelled.");
  expect(scratchOf(machine)).toEqual([]);
  expect(await api.deploy.activeRuns.query()).toEqual([]);
});

it("compares a relaunched site with the old one, as visitors see them", async () => {
  const team = await openTeam();
  const HOME = "https://shop.example/";
  const sites = await openLiveSites({
    names: ["shop.example", "www.shop.example"],
    traps: { "turning.example": "later" },
    validTo: new Date(Date.now() + 10.5 * 86_400_000),
  });
  const machine = await team.openMachine();
  // Has to happen before `serve`, so that the server starts with these values.
  Object.assign(machine.sandbox.env, sites.env);
  const { api } = await machine.serve();
  const { deploys } = team.cloud;
  const aliases = ["www.shop.example", "turning.example"];
  const { id: runId } = deploys.start({
    siteId: SITE.id,
    playbook: "wordpress",
    domain: "shop.example",
    aliases,
  });
  // Jumps to the step with this key, runs it and returns its record. The steps before it don't
  // run.
  const runStep = async (key: string) => {
    deploys.skipTo(runId, key);
    await api.deploy.runNext.mutate({ runId });
    return deploys.step(runId, key);
  };

  const pages = Array.from({ length: 300 }, (_, number) => `p${number}`);
  const urls = (folder: string) =>
    ["", ...pages].map((page) => `<url><loc>${HOME}${page && folder + page}</loc></url>`);
  sites.pages = { [HOME]: "Old", [`${HOME}sitemap.xml`]: urls("old/").join("") };
  for (const page of pages) sites.pages[`${HOME}old/${page}`] = "Old";
  // Here 301 is a number of pages, not a status: the home page and 300 others, all of which
  // returned 200.
  expect((await runStep("baseline")).output).toContain("Status: 200 × 301.");

  // The home page is now five million characters of tags that never close. A check that gets slow
  // on such input would hold up the step.
  sites.pages = { [HOME]: "<div ".repeat(1_000_000), [`${HOME}sitemap.xml`]: urls("new/").join("") };
  for (const page of pages) {
    sites.pages[`${HOME}old/${page}`] = { to: `/new/${page}` };
    sites.pages[`${HOME}new/${page}`] = "New";
  }
  sites.pages["https://www.shop.example/"] = { to: HOME };
  // From here on, three pages break the rules: p7 redirects twice, p9 has a noindex tag, and p10
  // is gone. The redirects of all others are right.
  sites.pages[`${HOME}new/p7`] = { to: "/new/p8" };
  sites.pages[`${HOME}new/p9`] = '<meta content="noindex" name="robots">';
  sites.pages[`${HOME}old/p10`] = 404;
  deploys.skipTo(runId, "redirect-map");
  // One redirect per line, such as `/old/p0,/new/p0`.
  const redirects = pages.map((page) => `/old/${page},/new/${page}`).join("\n");
  const { idx } = deploys.step(runId, "redirect-map");
  await api.deploy.signOff.mutate({ runId, idx, fields: { redirects } });

  const { status, output } = await runStep("checks");
  const failures = (output ?? "").split("\n").filter((line) => line.startsWith("FAIL"));
  expect(status).toBe("failed");
  // Compares the whole list, so one more failure, or another order, fails the test. p7 and p10
  // appear twice, since both the redirects and the baseline check notice them. The www address has
  // no entry because it redirects as it should.
  expect(failures).toEqual([
    expect.stringMatching(/^FAIL certificate: https:\/\/shop\.example\/ expires on .*: 10 days left\.$/),
    expect.stringMatching(/^FAIL www-redirect: https?:\/\/turning\.example\/ /),
    expect.stringMatching(/^FAIL www-redirect: https?:\/\/turning\.example\/ .*a private or local address/),
    "FAIL noindex: https://shop.example/new/p9 has a noindex robots meta tag.",
    `FAIL redirects: ${HOME}old/p7 → ${HOME}new/p7 is a chain: ${HOME}new/p7 returned 301 to ${HOME}new/p8.`,
    `FAIL redirects: ${HOME}old/p10 returned 404, not a 301 to ${HOME}new/p10.`,
    `FAIL baseline: ${HOME}old/p7 301 to ${HOME}new/p7, which returned 301.`,
    `FAIL baseline: ${HOME}old/p10 returned 404.`,
  ]);
  expect(sites.trapped).toBe(0);
});
