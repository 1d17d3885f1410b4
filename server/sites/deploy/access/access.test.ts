/*
 * Tests the checks that precede a deploy, through the app's deploy operations and by calling
 * deployPreflight directly. Each test gets its own setup from openDeploys and changes its fakes to
 * force an answer. Direct calls can ask for single checks or set a short time limit. The recorded
 * calls of the "gh" tool show whether an answer was cached or shared.
 */
import { beforeEach, expect, it } from "vitest";
import { answerTool, toolCalls } from "../../../../test/bench/index.js";
import { REPO } from "../../repo/design-repo.fixture.js";
import { openDeploys, SITE } from "../deploy.fixture.js";
import { deployCheckDeps } from "./operations.js";
import { deployPreflight, type PreflightInput } from "./preflight.js";

let machine: Awaited<ReturnType<typeof openDeploys>>;
beforeEach(async () => {
  machine = await openDeploys();
});

/**
 * Reads `machine` when it is called, so it works on the setup of the running test. Fields in
 * `more` replace the defaults, including the staging environment.
 */
function preflight(more: Partial<PreflightInput> = {}, limitMs?: number) {
  const input: PreflightInput = { site: machine.site, environment: "staging", ...more };
  return deployPreflight(input, deployCheckDeps(machine.config), limitMs);
}

it("runs only the checks that the environment needs", async () => {
  const { app, deploys } = machine;
  const input = { siteId: SITE.id, environment: "production" as const };
  const keysOf = (checks: { key: string }[]) => checks.map(({ key }) => key);
  // Even in production, an empty domain adds no domain check.
  expect(keysOf(await app.deploy.access({ ...input, domain: "" }))).toEqual([
    "permission",
    "tools",
    "repo",
    "hosting",
  ]);
  deploys.owners["acme.example"] = "other";
  deploys.hosting = { canHost: false, reason: "No plan.", ownerName: "Ann" };
  // The call above has already asked about this site, so `fresh` makes sure that the changed owner
  // and hosting are seen.
  const all = await app.deploy.access({ ...input, domain: "acme.example", fresh: true });
  expect(all).toMatchObject([
    { status: "passed", detail: "You can deploy sites." },
    { status: "passed", detail: "GitHub CLI is installed." },
    { status: "passed", detail: `You can read ${REPO}, and it has an output folder.` },
    { status: "failed", detail: "No plan.", grantedBy: "Ann" },
    { status: "failed", grantedBy: "Kelvaro support" },
  ]);
  // The default environment here is staging, where hosting and domain are left out even if their
  // keys are requested.
  expect(keysOf(await preflight({ keys: ["hosting", "domain", "tools"], domain: "a.example" }))).toEqual([
    "tools",
  ]);
  await expect(app.deploy.access({ ...input, siteId: "8" })).rejects.toThrow("Site not found");
});

it("looks for a site's pages in the folders that a run fetches", async () => {
  const { colleague } = machine.shared;
  // Only folder "b" gets an index page. Folder "c" exists too, but its text file doesn't count as
  // a site's pages.
  await colleague.push({ "clients/b/site/index.html": "", "clients/c/site/a.txt": "" });
  const detail = async (repoPath: string | null, repo: string | null = null) =>
    (await preflight({ keys: ["repo"], site: { ...machine.site, repo, repoPath } }))[0]?.detail;
  expect(await detail("clients/b/site")).toContain("clients/b/site has the site's pages.");
  expect(await detail("clients/c/site")).toBe(
    `${REPO} has no clients/c/site/output folder with an index page.`,
  );
  expect(await detail(null)).toBe(`You can read ${REPO}.`);
  expect(await detail(".", "acme/none")).toBe("You cannot read acme/none on GitHub.");
  expect(await detail("../x", "--help")).toBe("The site's repository setting is not valid.");
});

it("caches definite answers, but no unknown ones", async () => {
  const asked = () => toolCalls(machine.shared.sandbox, "gh").length;
  const sandbox = machine.shared.sandbox;
  // The failure happens once only. The second preflight can therefore pass, but only if the
  // unknown answer wasn't cached.
  answerTool(sandbox, { tool: "gh", args: ["api"], exit: 1, stderr: "error connecting to api", times: 1 });
  expect(await preflight({ keys: ["repo"] })).toMatchObject([
    { status: "unknown", detail: "GitHub did not answer." },
  ]);
  expect(await preflight({ keys: ["repo"] })).toMatchObject([{ status: "passed" }]);
  const before = asked();
  await preflight({ keys: ["repo"] });
  expect(asked()).toBe(before);
  // The tool never answers, so the limit of 50 ms ends the check, which the detail gives as 0.05
  // s. Without `fresh`, an earlier cached answer could hide this.
  answerTool(sandbox, { tool: "gh", args: ["--version"], hang: true });
  expect(await preflight({ keys: ["tools"], fresh: true }, 50)).toMatchObject([
    { status: "unknown", detail: "Timed out after 0.05 s" },
  ]);
});

it("asks GitHub once for all sites of a repository, even if requests overlap", async () => {
  const { app, cloud, shared } = machine;
  await shared.github.addRepo("acme/shop");
  const shops = ["1", "2"].map((id) => ({ id, name: id, repo: "acme/shop", repoPath: "." }));
  cloud.sites.deployed = [
    SITE,
    { ...SITE, id: "8", repo: REPO },
    { ...SITE, id: "9", repoPath: "x" },
    ...shops,
  ];
  const siteIds = ["7", "8", "9", "1", "2", "gone"];
  // Both requests start before either has finished, so a cache of finished answers alone wouldn't
  // prevent double questions.
  const [first] = await Promise.all([app.deploy.rowAccess({ siteIds }), app.deploy.rowAccess({ siteIds })]);
  // "gone" belongs to no deployed site and is left out of the result without an error.
  expect(Object.keys(first ?? {}).sort()).toEqual(["1", "2", "7", "8", "9"]);
  expect(first?.["9"]).toMatchObject([{ status: "passed" }, { detail: `You can read ${REPO}.` }]);
  expect(first?.["2"]).toMatchObject([{ status: "passed" }, { status: "failed" }]);
  // Picks out the calls that ask for read rights. Five sites share two repositories, so two calls
  // are expected for both requests together.
  const rights = toolCalls(shared.sandbox, "gh").filter(({ args }) => args.includes(".permissions.pull"));
  expect(rights.map(({ args }) => args[1]).sort()).toEqual([`repos/${REPO}`, "repos/acme/shop"]);
});

it("reports an unreachable cloud, and a missing one", async () => {
  const { app, cloud, config } = machine;
  expect(await app.deploy.mayDeploy()).toEqual({ canDeploySites: true });
  cloud.replace("GET /api/whoami", { drop: true });
  await expect(app.deploy.mayDeploy()).rejects.toThrow("Could not reach the organization brain.");
  // The same dropped connection that makes mayDeploy throw becomes an unknown status here, so a
  // preflight still returns a result.
  expect(await preflight({ keys: ["permission"] })).toMatchObject([{ status: "unknown" }]);
  config.cloud.enabled = false;
  await expect(app.deploy.runNext({ runId: "1" })).rejects.toMatchObject({
    code: "INTERNAL_SERVER_ERROR",
    message: "Not connected to an organization brain.",
  });
  // A cloud that is switched off is a definite no for mayDeploy, unlike an unreachable one, while
  // runNext rejects.
  expect(await app.deploy.mayDeploy()).toEqual({ canDeploySites: false });
});
