import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { git } from "../../../../test/bench/index.js";
import { writeText } from "../../repo/design-repo.fixture.js";
import { advanceRun } from "../advance-run.js";
import { openDeploys, SITE } from "../deploy.fixture.js";
import type { RunSite } from "../machine-step.js";

type Machine = Awaited<ReturnType<typeof openDeploys>>;

let machine: Machine;
let runId: string;

async function open(files?: Record<string, string>): Promise<void> {
  machine = await openDeploys(files);
  runId = machine.deploys.start({ siteId: SITE.id }).id;
  // Every test begins at the fetch step; what comes before it isn't tested here.
  machine.deploys.skipTo(runId, "fetch");
}

/** Runs the next step on this person's machine, and returns what the team sees of it. */
async function next(name = "Pat", site: RunSite = machine.site) {
  const { config, deploys, shared } = machine;
  const scratchRoot = join(shared.sandbox.root, `scratch-${name}`);
  // Picks the step before the run advances, but reads its status, output and data afterwards. A
  // step that failed isn't passed, so the next call tries it again.
  const first = deploys.run(runId).steps.find(({ status }) => status !== "passed");
  await advanceRun(runId, { config, site, scratchRoot, brain: machine.brainOf(name) });
  return { status: first?.status, output: first?.output ?? "", data: first?.data ?? {} };
}

const scratch = (name: string, ...parts: string[]) =>
  join(machine.shared.sandbox.root, `scratch-${name}`, `deploy-${runId}`, ...parts);
/**
 * The paths that the cloud received, sorted because parallel uploads may arrive in any order.
 */
const sent = () => [...(machine.deploys.files.get(runId)?.keys() ?? [])].sort();

describe("a site in the shared repository", () => {
  beforeEach(() => open({ "index.html": "One", "b.txt": "b" }));

  it("continues on another machine with the same files, even if the design has changed since", async () => {
    const { data } = await next();
    // The colleague's push comes after the fetch recorded its commit, so neither machine may pick
    // up "Two".
    await machine.shared.colleague.push({ [`${SITE.repoPath}/output/index.html`]: "Two" });
    const staged = await next("Ann");
    // Four bytes are "One" and "b" together.
    expect(staged).toMatchObject({ status: "passed", data: { leftOut: [], bytes: 4 } });
    expect(staged.output).toContain("rebuilding it from the recorded source.");
    // Sets the approval by hand. Otherwise `next` would find this step before the upload.
    machine.deploys.step(runId, "confirm-forms").status = "passed";
    // Pat's machine fetched the pages but never staged them, so the upload has to stage them there
    // first.
    expect(await next()).toMatchObject({ status: "passed" });
    expect(machine.deploys.files.get(runId)?.get("index.html")?.bytes.toString()).toBe("One");
    expect(data.sourceRef).toMatch(/^acme\/designs@[0-9a-f]{40}:clients\/acme\/site$/);
  });

  it("fetches the newest pushed commit, not an unpushed one", async () => {
    await next();
    const { dir, origin } = machine.shared;
    // Read from the origin before the local commit is made, so it can't be that commit.
    const pushed = (await git(origin, "rev-parse", "main")).trim();
    await writeFile(join(dir, "mine"), "");
    await git(dir, "add", "--all");
    await git(dir, "commit", "--quiet", "-m", "Mine");
    // Makes `next` run the fetch a second time, now with a local commit that the origin lacks.
    machine.deploys.step(runId, "fetch").status = "pending";
    const { data } = await next();
    expect(data.sha).toBe(pushed);
  });

  it("uploads only what was approved", async () => {
    await next();
    await next();
    machine.deploys.step(runId, "confirm-forms").status = "passed";
    // The changed file has the same size as the approved one, so only its checksum can give it
    // away.
    await writeFile(scratch("Pat", "staged", "b.txt"), "B");
    const repaired = await next();
    expect(repaired.output).toContain("rebuilding them from the recorded source.");
    expect([repaired.status, sent()]).toEqual(["passed", ["b.txt", "index.html"]]);
    expect(machine.deploys.files.get(runId)?.get("b.txt")?.bytes.toString()).toBe("b");

    const upload = machine.deploys.step(runId, "upload");
    upload.status = "pending";
    const { data } = machine.deploys.step(runId, "stage");
    // This manifest names one file, but staging again gives two, so rebuilding can't satisfy it.
    data.manifest = [{ path: "index.html", size: 3, sha256: "0".repeat(64) }];
    expect((await next()).output).toContain(
      "The staged files no longer match the approved manifest. Start a new run.",
    );
    // A path that leads out of the staged folder makes the manifest count as missing, so no file
    // is read or sent.
    data.manifest = [{ path: "../../config.json", size: 3, sha256: "0".repeat(64) }];
    expect((await next()).output).toContain("The stage step recorded no files.");
  });

  it("stops at the first refused file, and passes once the version is sealed", async () => {
    await next();
    await next();
    machine.deploys.step(runId, "confirm-forms").status = "passed";
    const route = "PUT /api/deploy-runs/*/files/b.txt";
    // Refuses the file only once. The next attempt gets past this and meets the sealed version
    // instead.
    machine.cloud.replace(route, { status: 413, json: { error: "Too large." }, times: 1 });
    expect(await next()).toMatchObject({
      status: "failed",
      output: expect.stringContaining("b.txt: Too large."),
    });
    machine.deploys.sealed.add(runId);
    expect(await next()).toMatchObject({
      status: "passed",
      output: expect.stringContaining("The version was already sealed by an earlier attempt"),
    });
  });

  it("stages the same files again if its folder has been deleted", async () => {
    await next();
    const { data } = await next();
    // Without `staged`, the fetched pages are still there to copy. The dot stands for the run's
    // whole folder, so the pages have to be fetched again too.
    for (const lost of ["staged", "."]) {
      await rm(scratch("Pat", lost), { recursive: true });
      machine.deploys.step(runId, "stage").status = "pending";
      expect((await next()).data.manifest).toEqual(data.manifest);
    }
  });
});

// Each case passes the fetch and fails in the stage step. The large file has 26,214,401 bytes, one
// more than 25 MiB. The two names with é differ only in being composed or not, and become equal in
// NFC.
it.each<[string, Record<string, string>, string]>([
  [
    "a file that is stored in Git LFS",
    { "index.html": "", "a.png": "version https://git-lfs.example/spec/v1\noid sha256:1\nsize 9\n" },
    "a.png is kept in Git LFS",
  ],
  [
    "names that differ in their letters' form alone",
    { "index.html": "", "é.txt": "", "e\u0301.txt": "" },
    "é.txt appears twice",
  ],
  [
    "a file too large for the hosting",
    { "index.html": "", "a.txt": "a".repeat(26_214_401) },
    "a.txt is larger than 25 MiB",
  ],
  [
    "a name that no address can have",
    { "index.html": "", "img\\a.png": "" },
    "img\\a.png has a backslash in its name",
  ],
])("refuses %s", async (_, files, sentence) => {
  await open(files);
  await next();
  expect(await next()).toMatchObject({ status: "failed", output: expect.stringContaining(sentence) });
});

it("lists files that pages link to but the hosting doesn't serve", async () => {
  // Both documents exist in the folder, so they are listed because the hosting doesn't serve them,
  // not because they are lost. One link is relative to `shop`, the other to the site's root.
  // `notes.md` isn't linked and must not be listed.
  await open({
    "index.html": "",
    "shop/index.html": '<a href="../prices.docx">Prices</a><a href=/terms.docx>Terms</a>',
    ...{ "prices.docx": "", "terms.docx": "", "notes.md": "" },
  });
  await next();
  expect(await next()).toMatchObject({ status: "passed", data: { leftOut: ["prices.docx", "terms.docx"] } });
});

describe("a site in a repository of its own", () => {
  const repo = "acme/shop";
  const own = { id: SITE.id, repo, repoPath: "web", wpSiteId: null };

  // A list as the last value holds the paths that must be staged; a string is part of the message
  // with which the fetch must fail.
  it.each<[string, Record<string, string>, string, string | string[]]>([
    [
      "its folder `output`",
      { "web/output/index.html": "", "web/index.html": "", "web/b.txt": "" },
      "web",
      ["index.html"],
    ],
    [
      "the folder itself without that",
      { "web/index.html": "", "web/b.txt": "" },
      "web",
      ["b.txt", "index.html"],
    ],
    ["never all of the repository", { "index.html": "" }, ".", "acme/shop has no output/index.html at"],
    [
      "nothing for a path that leads out",
      { "index.html": "" },
      "../x",
      "The site's repository setting is not valid.",
    ],
  ])("has its pages in %s", async (_, files, repoPath, expected) => {
    await open();
    const origin = await machine.shared.github.addRepo(repo);
    const work = join(machine.shared.sandbox.tmpDir, "shop");
    await git(machine.shared.sandbox.tmpDir, "clone", "--quiet", origin, work);
    for (const [path, text] of Object.entries(files)) await writeText(join(work, path), text);
    await git(work, "add", "--all");
    await git(work, "commit", "--quiet", "-m", "Shop");
    await git(work, "push", "--quiet", "origin", "HEAD:main");
    const fetched = await next("Pat", { ...own, repoPath });
    if (typeof expected === "string") {
      expect(fetched).toMatchObject({ status: "failed", output: expect.stringContaining(expected) });
      return;
    }
    // The file was empty when it was fetched. Ann's machine has to rebuild from the recorded
    // commit, so where this file is the page, a size of 0 proves that the later commit wasn't
    // used.
    await writeFile(join(work, "web", "index.html"), "Later");
    await git(work, "commit", "--quiet", "--all", "-m", "Later");
    await git(work, "push", "--quiet", "origin", "HEAD:main");
    const { data } = await next("Ann", { ...own, repoPath });
    expect(data.manifest).toMatchObject(expected.map((path) => ({ path, size: 0 })));
  });
});
