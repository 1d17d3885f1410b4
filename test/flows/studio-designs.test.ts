/*
 * Checks that a design edited in the studio reaches the team's repository and its published page.
 * openTeamMachine pushes one design from a separate clone, points the machine's settings at the
 * cloud and the repository, and returns a serve function, so a test decides when a server starts.
 * The first test drives the editor's messages in a browser, and the second calls the server's
 * procedures directly and kills the server three times. Both write into the clone in the data
 * folder after dnaGit.sync has run.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeText } from "../../server/sites/repo/design-repo.fixture.js";
import {
  apiOf,
  git,
  openDesignHost,
  openGitHub,
  openPage,
  openSandbox,
  openTeamCloud,
  runProgram,
  STUDIO_BUILD,
  startServer,
} from "../bench/index.js";
import { editorOf } from "./studio-page.js";

const REPO = "acme/designs";
const designId = "acme__site-1a2b3c";
const folder = "clients/acme/site-1a2b3c";
const page = `${folder}/output/index.html`;

/** Opens a machine of a team that has one design. */
async function openTeamMachine() {
  const sandbox = openSandbox();
  const origin = await openGitHub(sandbox).addRepo(REPO);
  const colleague = join(sandbox.tmpDir, "colleague");
  await git(sandbox.tmpDir, "clone", "--quiet", origin, colleague);
  await writeText(join(colleague, folder, "dna.json"), '{ "version": 1 }');
  await writeText(join(colleague, page), "<h1>Bread</h1>\n");
  await git(colleague, "add", "--all");
  await git(colleague, "commit", "--quiet", "-m", "A design");
  // HEAD:main puts the commit on main whatever the clone calls its own branch, and published reads
  // main.
  await git(colleague, "push", "--quiet", "origin", "HEAD:main");

  const cloud = await openTeamCloud();
  const host = await openDesignHost(cloud);
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  await runProgram(sandbox, ["config", "set", "dnaRepo", REPO]);
  return {
    ...{ sandbox, cloud, host },
    clone: join(sandbox.dataDir, "dna-git"),
    // Reads the page from the origin, so an edit counts here once it has been pushed. The text
    // comes back without its last line break: "<h1>Cake</h1>\n" in the file is "<h1>Cake</h1>"
    // here, while host.read keeps the break.
    published: () => git(origin, "show", `main:${page}`),
    async serve() {
      const server = await startServer(sandbox, { env: { PLENARA_STUDIO_DIR: STUDIO_BUILD } });
      const api = apiOf(server);
      await api.connections.gates.query();
      return { ...server, api };
    },
  };
}

it("pushes an edit, and publishes an export and the design from the studio", async () => {
  const { sandbox, host, clone, published, serve } = await openTeamMachine();
  const server = await serve();
  expect(await server.api.dnaGit.sync.mutate()).toMatchObject({ ok: true });
  const shown = await openPage(`${server.url}/#/studio/${designId}`);
  const editor = editorOf(shown);
  await editor.shows(designId);

  // The file must change before the message goes out, because the message names the edited file
  // but does not carry its text.
  await writeText(join(clone, page), "<h1>Cake</h1>\n");
  await editor.say("pageEdited", { designId, selector: "h1", files: ["index.html"] });
  await expect.poll(published, { timeout: 30_000 }).toBe("<h1>Cake</h1>");

  const dir = join(sandbox.dataDir, `studio/exports/${designId}-2026-01-01T00-00-00-000Z`);
  await writeText(join(dir, "index.html"), "exported");
  await writeText(join(dir, "studio-engine.js"), "");
  // The record that ties the export to its design lies beside the export's folder, not in it.
  await writeText(`${dir}.json`, JSON.stringify({ designId }));
  await editor.say("exportDone", { designId, dir, regions: 1 });
  await shown.getByRole("button", { name: "Publish preview" }).click();
  await shown.getByRole("link", { name: "/studio-acme-site-1a2b3c/v1/" }).waitFor();
  expect(await host.read("studio-acme-site-1a2b3c/v1/")).toBe("exported");
  // After a reload the page has lost its own memory, so the bar has to get the published version
  // from elsewhere.
  await shown.reload();
  const bar = shown.getByRole("region", { name: "Export" });
  await bar.getByText("Published v1").waitFor();
  await bar.getByRole("link", { name: "/studio-acme-site-1a2b3c/v1/" }).waitFor();
  await bar.getByLabel("WordPress site").waitFor();
  await bar.getByRole("button", { name: "Dismiss" }).click();
  await bar.waitFor({ state: "detached" });

  await editor.say("republish", { designId });
  await expect.poll(() => host.read("acme/v2/"), { timeout: 30_000 }).toBe("<h1>Cake</h1>\n");
});

it("keeps uncommitted changes from the studio if the server is killed while it publishes", async () => {
  const { cloud, host, clone, published, serve } = await openTeamMachine();
  // This file belongs to another design and is never committed, so it shows whether a restart or a
  // publish cleans up the clone.
  const other = join(clone, "clients/acme/shop-9/output/index.html");
  let server = await serve();
  await server.api.dnaGit.sync.mutate();
  await writeText(other, "open in the studio");
  for (const moment of ["at once", "soon", "at its upload"]) {
    await writeText(join(clone, page), `<h1>${moment}</h1>\n`);
    // Earlier rounds have left uploads in the cloud's log, so the count is taken before this
    // round's publish begins.
    const uploads = cloud.requestsTo("PUT /api/design-files/**").length;
    // The kill makes this call fail. The handler is attached at once, so the rejection can't go
    // unhandled while the test awaits something else.
    const publishing = server.api.studio.republishDesign.mutate({ designId }).catch(() => undefined);
    if (moment === "soon") await new Promise((resolve) => setTimeout(resolve, 300));
    if (moment === "at its upload") {
      const hasStarted = () => cloud.requestsTo("PUT /api/design-files/**").length > uploads;
      // The short interval notices the upload soon after it starts, so that the kill falls into
      // it.
      await expect.poll(hasStarted, { timeout: 30_000, interval: 5 }).toBe(true);
    }
    await server.kill();
    await publishing;
    server = await serve();
  }
  await writeText(join(clone, page), "<h1>At last</h1>\n");
  const { url } = await server.api.studio.republishDesign.mutate({ designId });
  expect(await host.read(new URL(url).pathname)).toBe("<h1>At last</h1>\n");
  expect(await published()).toBe("<h1>At last</h1>");
  expect(await readFile(other, "utf8")).toBe("open in the studio");
});
