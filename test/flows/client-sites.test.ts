/*
 * Follows client sites from a design or an instruction to the finished deployment, with a
 * simulated cloud, local repositories and a scripted agent. The first two tests configure the
 * cloud, start the server, and then act through its API: a call creates a card with an agent
 * session, polling waits until that session is in review, and approving it completes the work. The
 * last test uses only the command line, where the printed table of sites is edited and applied
 * again. Along the way, the stored files, branches and cloud records are checked.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { storeDesignUpload } from "../../server/sites/designs/design-uploads.js";
import { addStudioPublish } from "../../server/sites/studio/studio-records.js";
import {
  git,
  makeRepo,
  openDesignHost,
  openGitHub,
  openSandbox,
  openTeamCloud,
  runProgram,
} from "../bench/index.js";
import { openSite, promptsOf } from "./session-server.js";

/**
 * Repeats the read until the matcher holds, for up to 30 seconds. It is needed wherever an agent
 * works in the background, and its result must be awaited.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
/**
 * Distinctive texts, so that finding one in a file or an answer can only mean that the password
 * got there.
 */
const PASSWORDS = ["ssh-s3cret", "wp-s3cret"];

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

it("deploys a design with an agent that asks a question first, and then updates the site", async () => {
  const site = await openSite();
  const { sandbox } = site;
  const cloud = await openTeamCloud();
  await openDesignHost(cloud);
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  const { api, crash } = await site.serve();
  // The empty defaults only satisfy the type checker, as both entries exist.
  const [password = "", wpAppPassword = ""] = PASSWORDS;
  const { id: wpSiteId } = await api.sites.upsert.mutate({
    ...{ name: "Acme (prod)", siteUrl: "https://acme.example", authMethod: "password", host: "ssh.example" },
    ...{ username: "deploy", password, wpUsername: "ann", wpAppPassword },
  });

  /** Publishes an export with these pages. */
  async function publish(designId: string, day: number, pages: Record<string, string>): Promise<void> {
    // The day becomes part of a timestamp: day 2 gives acme-2026-01-02T00-00-00-000Z. The fixed
    // zero before it allows only one digit.
    const dir = join(sandbox.dataDir, `studio/exports/${designId}-2026-01-0${day}T00-00-00-000Z`);
    for (const [name, text] of Object.entries({ ...pages, "studio-engine.js": "" }))
      write(join(dir, name), text);
    // The hash is the same for each export and equals the one in the deploy record below. The
    // script therefore counts as unchanged, and an update lists only pages.
    const bundle = { files: ["studio-engine.js"], sha256: { "studio-engine.js": "1" } };
    // The description lies beside the export's folder and has the same name with .json added.
    write(`${dir}.json`, JSON.stringify({ designId, designDir: dir, bundle }));
    const url = `https://designs.example/${designId}/v${day}/`;
    await addStudioPublish(designId, { version: day, url, publishedAt: "", slug: "s", dir });
  }
  const deploy = (designId: string, mode: "deploy" | "update") =>
    api.studio.deployToWordpress.mutate({ designId, wpSiteId, mode });
  const latest = async (designId: string) => (await api.studio.deploys.query({ designId }))[0];

  // The page texts stand for their state. The next publish keeps "1" for the index and changes the
  // other two.
  await publish("acme", 1, { "index.html": "1", "about.html": "1", "team.html": "1" });
  const first = await deploy("acme", "deploy");
  // Yields undefined while there is no session, so polling can simply go on.
  const sessions = async () =>
    (await api.session.get.query({ slug: first.slug, taskId: first.cardId }))?.state;
  await eventually(sessions).toBe("review");
  // The agent has only asked a question.
  expect(await latest("acme")).toMatchObject({ state: "waiting" });
  const record = {
    ...{ siteUrl: "https://www.acme.example", rirorazProfile: "acme-prod", designId: "acme" },
    publishUrl: "https://designs.example/acme/v1/",
    pages: [{ source: "index.html", slug: "home", id: 1 }],
    ...{ snippets: [], assets: { "studio-engine.js": "1" } },
  };
  // The agent follows these lines: it writes the record to its worktree and then replies.
  // JSON.stringify adds no line breaks here, so the record fits on the first line.
  const text = `write: deploy-record.json ${JSON.stringify(record)}\nreply: Done.`;
  await api.session.sendText.mutate({ slug: first.slug, taskId: first.cardId, text });
  const written = join(sandbox.worktreeDir, first.cardId, "deploy-record.json");
  // The session is still in review from the question. Waiting for the file first makes sure that
  // the new turn has begun before the state is read again.
  await eventually(() => existsSync(written)).toBe(true);
  await eventually(sessions).toBe("review");
  expect(await api.session.approve.mutate({ slug: first.slug, taskId: first.cardId })).toMatchObject({
    ok: true,
  });
  // Approving is what turns the waiting deployment into a finished one, with the record taken from
  // the agent's file.
  expect(await latest("acme")).toMatchObject({ state: "done", record });

  await publish("acme", 2, { "index.html": "1", "about.html": "2", "team.html": "2" });
  const update = await deploy("acme", "update");
  // The index page is the same in both exports, so only the other two are named.
  expect(await latest("acme")).toMatchObject({ changedPages: ["about.html", "team.html"] });
  await publish("bolt", 1, { "index.html": "1" });
  // While this agent deploys, no other may, unless the user pauses it.
  await expect(deploy("bolt", "deploy")).rejects.toThrow('"Update acme from the studio" has not ended');
  // Stopping the update's session frees the way, and the same deployment that was refused just
  // before now starts.
  await api.session.stop.mutate({ slug: update.slug, taskId: update.cardId });
  const other = await deploy("bolt", "deploy");
  // The record belongs to acme. A first deployment of another design must not find it in its
  // worktree.
  expect(existsSync(join(sandbox.worktreeDir, other.cardId, "deploy-record.json"))).toBe(false);

  // Collected while the server still runs, since the next line ends it and returns what it
  // printed.
  const answers = [await api.sites.list.query(), await api.coworker.listItems.query(), promptsOf(sandbox)];
  const { stdout, stderr } = await crash();
  for (const secret of PASSWORDS) expect(JSON.stringify([answers, stdout, stderr])).not.toContain(secret);
  const containsPassword = (file: string) =>
    PASSWORDS.some((secret) => readFileSync(file, "utf8").includes(secret));
  const stored = readdirSync(sandbox.dataDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && containsPassword(join(entry.parentPath, entry.name)))
    .map(({ parentPath }) => parentPath);
  // A set of folders, because several files in one folder may match. The passwords may be stored
  // in this one place only.
  expect(new Set(stored)).toEqual(new Set([join(sandbox.dataDir, "wp-deploy-creds")]));
});

it("updates a site that has its own repository, and completes the card", async () => {
  const site = await openSite();
  const { sandbox } = site;
  const github = openGitHub(sandbox);
  const web = await makeRepo({ sandbox, origin: true, at: join(sandbox.home, "web") });
  write(join(web, "index.html"), "Acme\n");
  await git(web, "add", "-A");
  await git(web, "commit", "--quiet", "-m", "Site");
  // The site has to be in the origin's main branch, because the cloud's record points to the
  // origin and not to this working copy.
  await git(web, "push", "--quiet", "origin", "main");
  const origin = await git(web, "remote", "get-url", "origin");
  await github.addRepo("acme/designs");
  const cloud = await openTeamCloud();
  await openDesignHost(cloud);
  cloud.sites.deployed.push({
    ...{
      id: 7,
      name: "Acme",
      clientSlug: "acme",
      status: "deployed",
      repo: `file://${origin}`,
      repoPath: ".",
    },
  });
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  await runProgram(sandbox, ["config", "set", "dnaRepo", "acme/designs"]);
  const { api } = await site.serve();

  const instructions = "write: output/acme/index.html New Acme\nreply: Done.";
  const { uploadId } = await storeDesignUpload("New copy.txt.html", Buffer.from("Copy"));
  // The second id belongs to no upload. The update must start all the same, with the document that
  // exists.
  const uploadIds = [uploadId, "gone"];
  const started = await api.coworker.startSiteUpdate.mutate({ siteId: "7", instructions, uploadIds });
  expect(await api.coworker.listItems.query()).toMatchObject([
    { status: "handed-off", title: "\u{1F501} Update Acme" },
  ]);
  // Both fields are optional in the answer, as a refused start returns an error instead.
  const { slug = "", cardId = "" } = started;
  const task = { slug, taskId: cardId };
  await eventually(async () => (await api.session.get.query(task))?.state).toBe("review");
  // The document was copied into the worktree under a number and a name without spaces: "New copy"
  // became New-copy.
  expect(promptsOf(sandbox).join()).toMatch(
    /documents are in this worktree:\n- \.claude-uploads\/\d+-New-copy/,
  );
  await api.board.publishPreview.mutate({ slug, cardId, clientSlug: "acme" });
  // The agent wrote to output/acme/index.html, but the site lies at the root of its repository, so
  // the preview has to arrive there as index.html.
  expect(await git(origin, "show", `plenara/${cardId}:index.html`)).toBe("New Acme");
  // The preview changes only the card's own branch. The main branch keeps the old page until the
  // card is approved.
  expect(await git(origin, "show", "main:index.html")).toBe("Acme");
  expect(await api.session.approve.mutate({ ...task, untracked: "leave" })).toMatchObject({ ok: true });

  // Site 8 isn't in the cloud. The call answers with an error instead of throwing, and the item
  // stays in the list as failed, so the user can see it.
  const refused = await api.coworker.startSiteUpdate.mutate({ siteId: "8", instructions });
  expect(refused).toEqual({ itemId: expect.any(String), error: "That site is not in the registry." });
  expect((await api.coworker.listItems.query())[0]).toMatchObject({
    ...{ status: "failed", error: "That site is not in the registry." },
  });
});

it("prints the sites as a table, and applies an edited copy of it", async () => {
  const sandbox = openSandbox({ apply: true });
  const cloud = await openTeamCloud();
  // Trims the error text only, which is why the expected errors below have no line break at the
  // end and the expected outputs do.
  const run = async (...words: string[]) => {
    const { stdout, stderr, code } = await runProgram(sandbox, words);
    return { stdout, stderr: stderr.trim(), code };
  };
  expect(await run("sites", "list")).toMatchObject({
    ...{ code: 1, stdout: "" },
    stderr: "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.",
  });
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await run("config", "set", "cloud", JSON.stringify(settings));
  for (const name of ["Acme", "Bolt", "Cora"])
    cloud.sites.deployed.push({ id: name.toLowerCase(), name, status: "candidate" });

  const { stdout } = await run("sites", "list");
  const file = join(sandbox.root, "sites.tsv");
  // replace is case-sensitive and changes the first match, so "Acme" hits the name and not the id
  // acme. In Cora's row the status follows the id after a tab, and gets a value that isn't
  // allowed.
  write(
    file,
    stdout.replace("Acme", "Acme shop").replace("Bolt", "Bolt AG").replace("cora\tcandidate", "cora\tlive"),
  );
  // One bad row doesn't hold back the others: two are stored, and the exit code 1 still reports
  // the rejected one.
  expect(await run("sites", "apply", file)).toEqual({
    code: 1,
    stdout: "\nUpdated: 2, Unchanged: 0, Rejected: 1\n",
    stderr: 'reject  cora: status must be one of candidate, deployed, retired (got "live")',
  });
  expect(cloud.sites.deployed.map(({ name }) => name)).toEqual(["Acme shop", "Bolt AG", "Cora"]);

  cloud.sites.wordpress.push({ id: "w1", name: "Shop", siteUrl: "https://shop.example" });
  // The words are used twice. The first call adds the live address and creates a site, and the
  // second leaves it out and must find that site again.
  const link = ["sites", "link-wordpress", "--site", "w1", "--name", "Shop", "--client", "shop"];
  expect((await run(...link, "--live-url", "https://shop.example")).stdout).toBe(
    "Linked Shop, status: deployed.\n",
  );
  expect((await run(...link)).stdout).toBe("Updated Shop (site-4), status: deployed.\n");
  // Three sites from the table and the linked one, site-4. The repeated link added nothing.
  expect(cloud.sites.deployed).toHaveLength(4);

  await openGitHub(sandbox).addRepo("acme/designs");
  await run("config", "set", "dnaRepo", "acme/designs");
  // The repository has no sites to take over, so both counts are zero.
  expect((await run("backfill-sites", "--dry-run")).stdout).toBe("[DRY RUN] Created: 0, Skipped: 0\n");
});
