/*
 * Runs the commands that connect a machine with its team: join, migrate-to-cloud, settings and
 * tasks, and the clean-up of old memory files. The commands run as programs in a sandbox, against
 * a test cloud whose projects and cards can be read directly. Most steps build on the ones before
 * them: the cloud's settings must be stored before a join can work, and a project must be added
 * before its board can be uploaded. Two tests also start a server, to check that commands get
 * along with it.
 */
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import {
  apiOf,
  git,
  makeRepo,
  openPerson,
  openSandbox,
  openTeamCloud,
  runProgram,
  serveOverSsh,
  startServer,
} from "../bench/index.js";

const ADDRESS = "ssh://git@host.test/shop.git";

it("joins a project of the team, and uploads the boards of this machine", async () => {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  const run = (...args: string[]) => runProgram(sandbox, args);
  // Joining is tried before the cloud's settings exist, to check that it fails with a hint on
  // where to enable them.
  expect(await run("join", "shop")).toMatchObject({
    code: 1,
    stderr: "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.\n",
  });
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await run("config", "set", "cloud", JSON.stringify(settings));

  await serveOverSsh(
    sandbox,
    "host.test",
    "shop.git",
    await makeRepo({ sandbox, files: { "CLAUDE.md": "Ours." } }),
  );
  cloud.addProject("shop", { name: "Shop", repo_url: ADDRESS });
  // This project's address is a plain folder, which means something only on the machine that
  // stored it. The join further down must refuse it rather than try to clone it.
  cloud.addProject("notes", { name: "Notes", repo_url: "/home/ann/notes" });
  cloud.brain.put("shop", ".claude/buglog.json", '{"version":1,"bugs":[{"id":"1"}]}');
  const target = join(sandbox.home, "shop");
  const joined = await run("join", "shop", "--path", target);
  expect(joined).toMatchObject({ code: 0 });
  expect(joined.stdout).toContain(`Cloning ${ADDRESS} → ${target}...\nRegistered project "Shop".\n`);
  expect(readFileSync(join(target, "CLAUDE.md"), "utf8")).toBe("Ours.");
  // Joining again with the same folder must notice the registered project and not clone over it.
  expect((await run("join", "shop", "--path", target)).stdout).toContain(
    "Project already registered locally.",
  );
  // Without a server, the command itself must assign the card to its user. Otherwise colleagues would think that nobody
  // works on it.
  expect(await run("task", "shop", "exit: 0", "--start")).toMatchObject({ code: 0 });
  // The agent has exited with 0, so the card is in review. The pattern /./ accepts whatever name
  // the user has, as long as it isn't empty.
  expect(cloud.projects.get("shop")?.cards).toMatchObject([
    { column_id: "review", primary_assignee_name: expect.stringMatching(/./) },
  ]);
  expect(await run("join", "notes")).toMatchObject({
    code: 1,
    stderr: expect.stringContaining("its stored repository, /home/ann/notes, is a folder on another machine"),
  });

  const repo = await makeRepo({ sandbox, at: join(sandbox.home, "blog"), files: { "CLAUDE.md": "x" } });
  await run("add", repo);
  await run("task", "blog", "Write a post");
  // Sets up a clash: the machine's own wiki has the same name as a team project with a different
  // repository. Uploading it would mix two boards.
  const other = await makeRepo({ sandbox, at: join(sandbox.home, "wiki"), files: { "CLAUDE.md": "x" } });
  await run("add", other);
  cloud.addProject("wiki", { name: "Wiki", repo_url: "ssh://git@host.test/another.git" });
  cloud.handle("GET /health", () => ({ json: { ok: true } }));
  const sent = await run("migrate-to-cloud");
  expect(sent.code).toBe(1);
  // Of the three local projects, just blog is new to the cloud, with its one card. shop was joined
  // above and wiki clashes, so both are listed with a reason, and the exit code is 1 although blog
  // went through.
  expect(sent.stdout).toContain("Projects migrated: 1\nCards uploaded:    1\n");
  expect(sent.stdout).toContain("  - shop: Already in the team cloud\n");
  expect(sent.stdout).toContain('  - wiki: Voxbury already has a project named "wiki"\n');
  expect(cloud.projects.get("blog")?.cards).toMatchObject([{ prompt: "Write a post" }]);
});

/** Serves a repository that requires a login, and returns its address. */
async function serveWithLogin(repo: string): Promise<string> {
  // Writes the lists of refs and packs that git needs to fetch from a plain file server. The
  // server below runs no git itself, so a clone would find nothing without them.
  await git(repo, "update-server-info");
  const login = `Basic ${Buffer.from("ann:secret").toString("base64")}`;
  const server = createServer(async ({ url = "", headers }, response) => {
    // Git first asks without a login. The 401 with this header is what makes it prompt for a name
    // and a password and then repeat the request.
    if (headers.authorization !== login) {
      response.writeHead(401, { "www-authenticate": 'Basic realm="shop"' }).end();
      return;
    }
    // Maps a request to a file of the repository: "/shop.git/info/refs?service=git-upload-pack"
    // becomes ".git/info/refs". Taking the pathname drops the query, which is no part of the
    // file's name.
    const path = join(repo, ".git", new URL(url, "http://host").pathname.replace("/shop.git", ""));
    // A file that can't be read becomes a 404, which git expects for objects that it must look for
    // in a pack. An empty file is still a buffer, so it is answered with 200.
    const bytes = await readFile(path).catch(() => null);
    response.writeHead(bytes ? 200 : 404).end(bytes);
  });
  // Port 0 lets the system choose a free port. The number is known once the server listens, so the
  // address is put together after this wait.
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  // Ties the server's life to the current test, so this function has to be called while a test is
  // running.
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/shop.git`;
}

it("joins a project whose repository requires a login, even while a server is running", async () => {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  const repo = await makeRepo({ sandbox, files: { "README.md": "Ours." } });
  cloud.addProject("shop", { name: "Shop", repo_url: await serveWithLogin(repo) });
  // The server runs in the background, where nobody could answer git's questions. The prompts must
  // therefore appear in the terminal of the person who typed the command.
  await startServer(sandbox);
  const ann = await openPerson(sandbox, { columns: 200 });
  await ann.enter("plenara join shop");
  // Waits for each prompt before typing, so that the name and the password go to the right
  // question.
  await ann.sees("Username for");
  await ann.enter("ann");
  await ann.sees("Password for");
  await ann.enter("secret");
  await ann.sees("Joined project 'Shop'");
  expect(readFileSync(join(sandbox.home, "shop/README.md"), "utf8")).toBe("Ours.");
  await ann.leave();
});

it("changes boards and settings through the running server, which has them in memory", async () => {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  const repo = await makeRepo({
    sandbox,
    files: { "CLAUDE.md": "x" },
    run: [`remote add origin ${ADDRESS}`],
  });
  // Checks each command for code 0 and an empty stderr, so a warning about the running server
  // would fail the test as well.
  const run = async (...args: string[]) => {
    expect(await runProgram(sandbox, args)).toMatchObject({ code: 0, stderr: "" });
  };
  await run("add", repo, "--name", "Shop");
  const api = apiOf(await startServer(sandbox));
  const titles = async () => (await api.board.getCards.query({ slug: "shop" })).map(({ title }) => title);
  // This query makes the server read the board while it is still empty. If the later task command
  // wrote just to disk, the server would go on answering with the empty list.
  expect(await titles()).toEqual([]);

  await run("config", "set", "maxConcurrentTasks", "7");
  expect((await api.config.get.query()).maxConcurrentTasks).toBe(7);
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await run("config", "set", "cloud", JSON.stringify(settings));
  cloud.addProject("shop", { name: "Shop", repo_url: ADDRESS });
  // The folder given here is the repository that is already registered, and its origin is the team
  // project's address, so the join links the two.
  await run("join", "Shop", "--path", repo);
  await run("task", "shop", "Seen by the team");
  // One command must have reached both places: the board in the server's memory and the team's
  // copy in the cloud.
  expect(await titles()).toEqual(["Seen by the team"]);
  expect(cloud.projects.get("shop")?.cards).toHaveLength(1);
});

it("removes duplicates from a bug log, and lists what the old memory tool has left", async () => {
  const sandbox = openSandbox();
  const bug = (id: string, more: object = {}) => ({
    id,
    error_message: "Boom",
    root_cause: "x",
    fix: "y",
    ...more,
  });
  // The first two entries differ only in their id, so one of them is a duplicate. The third is
  // marked as auto-detected and goes too, which leaves 3 - 1 - 1 = 1.
  const bugs = [bug("1"), bug("2"), bug("3", { error_message: "Bang", tags: ["auto-detected"] })];
  const text = `${JSON.stringify({ version: 1, bugs }, null, 4)}\n`;
  const files = { ".claude/buglog.json": text, ".skerrow/voxbury.md": "## Key learnings\n- Use tabs\n" };
  const repo = await makeRepo({ sandbox, at: join(sandbox.home, "Sites/site"), files });
  const log = join(repo, ".claude/buglog.json");
  const report = await runProgram(sandbox, ["buglog-dedupe", "--repo", repo]);
  expect(report.stdout).toContain("entries:  3 -> 1 (1 auto-detected, 0 module-load stub");
  // Without --apply the command only reports, so the file must be unchanged to the last space. The
  // indent of 4 helps to reveal a file that was parsed and written again.
  expect(await readFile(log, "utf8")).toBe(text);
  await runProgram(sandbox, ["buglog-dedupe", "--repo", repo, "--apply"]);
  expect(JSON.parse(await readFile(log, "utf8")).bugs).toHaveLength(1);
  // The backup must hold the text from before the change, since the removed entries exist nowhere
  // else on this machine.
  expect(await readFile(`${log}.bak`, "utf8")).toBe(text);

  await runProgram(sandbox, ["add", repo]);
  const found = await runProgram(sandbox, ["skerrow-migrate"]);
  expect(found.stdout).toContain('destination: project "site"');
  expect(found.stdout).toContain("Dry run only. Re-run with --apply to push for real.");
  const plan = await runProgram(sandbox, ["skerrow-sunset"]);
  expect(plan.stdout).toContain("  - site: .skerrow/\n");
  // Without a cloud there is no copy of the old notes, so the command must refuse to delete them,
  // even with --apply.
  expect(await runProgram(sandbox, ["skerrow-sunset", "--apply"])).toMatchObject({
    code: 1,
    stderr: "Cloud sync is not configured. A sweep without a corpus is only a mass deletion.\n",
  });
});
