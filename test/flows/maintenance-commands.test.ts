/*
 * Runs the maintenance commands as separate programs and compares what they print and what they
 * leave on disk. The tests prepare sessions and worktrees directly through the server's own
 * modules, without a running server, so they can create states such as an orphaned record or a
 * detached worktree. Most checks come in pairs: a dry run must announce the work and change
 * nothing, and `--apply` must then do just that. What has to be kept matters as much as what is
 * removed, so the expected output names the reason for each.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import type { SessionState } from "../../common/records/session.js";
import { createMultiRepoWorktree } from "../../server/agents/merging/multi-repo.js";
import { createTmuxSession, tmuxSocket } from "../../server/agents/terminal/tmux.js";
import { createWorktree } from "../../server/agents/worktrees/worktrees.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { loadConfig } from "../../server/store/config.js";
import { updateJsonFile } from "../../server/store/json-file.js";
import {
  getProjectMetaPath,
  getProjectSessionsPath,
  getRemovedWorktreesPath,
} from "../../server/store/paths.js";
import { git, runProgram, type Sandbox } from "../bench/index.js";
import { openSite, type Site } from "./session-server.js";

/**
 * Builds a new context from the configuration on each call, so callers don't depend on one made
 * earlier in the test.
 */
const sessionsOf = async (project: string) =>
  createServerContext(await loadConfig()).getSessionManager(project);

/**
 * Stores a session record in the given state and returns its id, which lets a test list several
 * records in one array. The record has to exist before its state can be set. By default its
 * workspace is the repository, which exists, so the workspace alone gives no reason to call the
 * record orphaned.
 */
async function addSession(site: Site, id: string, state: SessionState, folder = site.repo): Promise<string> {
  const sessions = await sessionsOf("site");
  await sessions.create(id, folder);
  await sessions.setState(id, state);
  return id;
}

const stored = (slug = "site") => readFileSync(getProjectSessionsPath(slug), "utf8");

/**
 * Returns what a successful command printed. The exit code and stderr are compared in one object,
 * so that a failure shows the error text along with the code.
 */
async function run(sandbox: Sandbox, ...words: string[]): Promise<string> {
  const { code, stdout, stderr } = await runProgram(sandbox, words);
  expect({ code, stderr }).toEqual({ code: 0, stderr: "" });
  return stdout;
}

describe("sessions", () => {
  it("closes only records whose work is over", async () => {
    const site = await openSite();
    const { sandbox } = site;
    // The elements are awaited one after the other, so the records are written in this order and
    // never at the same time. The fourth has no card, and its folder `gone` is never created.
    const [done, living, working, stray] = [
      await addSession(site, await site.addCard({ columnId: "done", title: "Fix\u001b[2J it" }), "review"),
      await addSession(site, await site.addCard({ columnId: "done" }), "running"),
      await addSession(site, await site.addCard({ columnId: "in-progress" }), "paused"),
      await addSession(site, "aaaaa", "paused", join(site.repo, "gone")),
    ];
    // `living` has a finished card just like `done`. What sets it apart is a tmux session that is
    // really running, kept up by the `sleep`, and that must outweigh the card's column.
    const socket = tmuxSocket(living);
    await createTmuxSession(socket, site.repo, "sleep", ["100"], sandbox.env);
    await (await sessionsOf("site")).setTmuxSocket(living, socket);

    const before = stored();
    // JavaScript puts keys that consist of digits first, here as in the stored object.
    const verdicts = { [done]: "finished", [living]: "active", [working]: "active", [stray]: "orphaned" };
    // Lists each verdict once, in the order in which it first occurs. With the ids in the order of
    // creation, this gives "1 finished, 2 active, 1 orphaned".
    const counts = [...new Set(Object.values(verdicts))].map((it) => `${it === "active" ? 2 : 1} ${it}`);
    // The escape character in the card's title is printed as a space, so a title can't send
    // commands to the terminal.
    const found = [
      `  [finished] site/${done} Fix [2J it`,
      "             card is in done but the session was never closed",
      `  [orphaned] site/${stray}`,
      "             its workspace no longer exists, so it cannot be resumed",
      "",
      `4 session records: ${counts.join(", ")} — 2 can be closed without losing anything`,
    ].join("\n");
    expect(await run(sandbox, "sessions")).toBe(
      `${found}\nRe-run with --apply to close these. The transcripts are not touched.\n`,
    );
    expect(await run(sandbox, "sessions", "--all")).toContain(`  [active  ] site/${working}`);
    // Neither of the runs without `--apply` may have written to the records.
    expect(stored()).toBe(before);

    expect(await run(sandbox, "sessions", "--apply")).toBe(`${found}\nClosed 2 session records.\n`);
    const states = await Promise.all([done, living, working, stray].map(site.record));
    expect(states.map((record) => record?.state)).toEqual(["completed", "running", "paused", "completed"]);
    // Closing keeps a record and only sets its state, so there are still four, and the closed ones
    // now count as active in this summary.
    expect(await run(sandbox, "sessions")).toMatch(
      /^ {2}Nothing to show\.\n\n4 session records: 4 active — nothing/,
    );
  });

  it("ignores the old local board of a project that is in the team cloud", async () => {
    const site = await openSite();
    await addSession(site, "aaaaa", "paused");
    // From here on the local board no longer speaks for the project. The verdict must be
    // "unknown", and even `--apply` must leave such a record alone.
    await updateJsonFile(getProjectMetaPath("site"), (meta) => ({ ...meta, cloudSynced: true }));
    const before = stored();
    expect(await run(site.sandbox, "sessions", "--all", "--apply")).toContain(
      "  [unknown ] site/aaaaa\n             its board could not be read, so this cannot be judged\n",
    );
    expect(stored()).toBe(before);
  });
});

describe("worktrees", () => {
  it("removes only those that nobody needs", async () => {
    const site = await openSite({ repos: ["api", "page"] });
    const { sandbox, repo } = site;
    const api = join(repo, "api");
    const { registry } = createServerContext(await loadConfig());
    await registry.add(api, "Api");
    // Another project in the same repository has an agent at work.
    mkdirSync(join(api, "part"));
    await registry.add(join(api, "part"), "Part");
    const sessions = await sessionsOf("part");
    // The worktrees belong to the repository `api`, while their sessions are recorded under the
    // project `part`. The command finds the right reasons only if it looks at the records of both
    // projects.
    const make = (id: string) => createWorktree(api, id, "main");
    await sessions.create("runni", await make("runni"));
    await sessions.setState("runni", "running");
    // No state is set, so this session keeps its first one, which the command reports as idle.
    // That is enough to keep the worktree.
    await sessions.create("start", await make("start"));
    await sessions.create("ended", await make("ended"));
    await sessions.setState("ended", "completed");
    // Makes a plain `git status` silent about untracked files. `dirty` has nothing but such a
    // file, so the command would lose it if it relied on this setting.
    await git(api, "config", "status.showUntrackedFiles", "no");
    writeFileSync(join(await make("dirty"), "new.txt"), "New");
    const clean = await make("clean");
    // An untracked file in `.skerrow` doesn't count as work: this worktree is still expected to be
    // removed.
    mkdirSync(join(clean, ".skerrow"));
    writeFileSync(join(clean, ".skerrow/notes"), "");
    const { root } = await createMultiRepoWorktree(repo, "multi", ["api"], "main");
    const loose = await make("loose");
    // The commit that follows is on no branch, so removing the worktree would leave nothing that
    // points to it. It is empty, which means that looking for changed files can't reveal it.
    await git(loose, "checkout", "--quiet", "--detach");
    await git(loose, "commit", "--quiet", "--allow-empty", "--message", "Idea");
    const idea = await git(loose, "rev-parse", "--short", "HEAD");

    /** Returns the worktrees, without the hidden file that identifies the disk. */
    const worktrees = () =>
      readdirSync(sandbox.worktreeDir)
        .filter((name) => !name.startsWith("."))
        .sort();

    const kept = [
      "  keep  dirty  (1 uncommitted path(s), first: new.txt)",
      `  keep  loose  (has commits on no branch, the newest is ${idea} Idea: git branch <name> ${idea} keeps them)`,
      "  keep  runni  (session is running)",
      "  keep  start  (session is idle)",
    ];
    const lines = async (...words: string[]) => (await run(sandbox, "worktrees", ...words)).split("\n");
    const dry = await lines();
    // Only the first six lines are sorted, since the test leaves their order open. Four are kept
    // and two would go. `multi` is the seventh folder on disk, but has no line here.
    expect(dry.slice(0, 6).sort()).toEqual([
      ...kept,
      "  would remove  clean  (session record missing)",
      "  would remove  ended  (session completed)",
    ]);
    expect(dry.slice(6)).toEqual(["", "Would remove 2 worktree(s); would keep 4. Re-run with --apply.", ""]);
    expect(worktrees()).toHaveLength(7);

    const container = join(sandbox.worktreeDir, "finished/aaaaa");
    mkdirSync(container, { recursive: true });
    // Records the folder as one whose worktree has already been removed. As it still exists, the
    // command has to report it as left over.
    await updateJsonFile(getRemovedWorktreesPath(), () => ({ [container]: { cardId: "aaaaa", kept: [] } }));
    const left = `  left  ${container}  (has files that only root can delete, as of a container)`;

    // If the records can't be read, the command must keep a worktree that seems to have none.
    const path = getProjectSessionsPath("api");
    const good = readFileSync(path);
    writeFileSync(path, "{");
    expect(await lines()).toContain("  keep  clean  (session records could not be read)");
    // The records must be readable again before `--apply`, or `clean` would be kept there too.
    writeFileSync(path, good);

    const applied = await lines("--apply");
    expect(applied.slice(0, 6).sort()).toEqual([...kept, "  removed  clean", "  removed  ended"]);
    expect(applied.slice(6)).toEqual([left, "", "Removed 2 worktree(s); kept 4.", ""]);
    // Of the seven folders, `clean` and `ended` are gone, and `finished` has come with the
    // container above.
    expect(worktrees()).toEqual(["dirty", "finished", "loose", "multi", "runni", "start"]);
    expect(existsSync(join(root, "api"))).toBe(true);
  });

  it("lists the unmerged work in each one", async () => {
    const { sandbox, repo } = await openSite();
    const nothing = "Nothing was removed. Reclaim merged ones with: plenara worktrees --apply\n";
    // With the whole folder missing, both commands must report zeros and not fail.
    rmSync(sandbox.worktreeDir, { recursive: true });
    expect(await run(sandbox, "worktrees")).toBe(
      "\nWould remove 0 worktree(s); would keep 0. Re-run with --apply.\n",
    );
    expect(await run(sandbox, "worktrees", "--inspect")).toBe(
      `\n0 carrying unmerged work, 0 already merged, 0 undetermined.\n${nothing}`,
    );

    // Created before `aaaaa`, yet expected after it, so the list has to be sorted by name and not
    // by age.
    const worked = await createWorktree(repo, "bbbbb", "main");
    await createWorktree(repo, "aaaaa", "main");
    // A file that was never committed counts as unmerged work too. The branch has no commit of its
    // own, which is why the expected date is "?".
    writeFileSync(join(await createWorktree(repo, "ccccc", "main"), "draft.txt"), "Never committed");
    await git(await createWorktree(repo, "ddddd", "main"), "checkout", "--quiet", "--detach");
    writeFileSync(join(worked, "a.txt"), "a");
    await git(worked, "add", "a.txt");
    await git(worked, "commit", "--quiet", "-m", "Add a");
    const sha = await git(worked, "rev-parse", "--short", "HEAD");
    // The strict ISO form starts with the day, so ten characters are enough. Taking it from the
    // commit avoids a mismatch if midnight passes during the test.
    const day = (await git(worked, "log", "-1", "--format=%cI")).slice(0, 10);
    expect(await run(sandbox, "worktrees", "--inspect")).toBe(
      [
        ". aaaaa  plenara/aaaaa  work is already in main",
        `! bbbbb  plenara/bbbbb  1 file(s) not in main  from main  last ${day}`,
        `      ${sha}  Add a`,
        "! ccccc  plenara/ccccc  1 file(s) not in main  from main  last ?",
        "? ddddd  detached HEAD, so there is no branch to compare",
        "",
        `2 carrying unmerged work, 1 already merged, 1 undetermined.\n${nothing}`,
      ].join("\n"),
    );
  });
});

describe("doctor", () => {
  it("reports missing tools, when they last worked, and how to install them", async () => {
    const { sandbox } = await openSite();
    const day = new Date().toISOString().slice(0, 10);
    // This run has to come first: it finds the tools working, and the second run can name that day
    // only because it was remembered.
    const first = await runProgram(sandbox, ["doctor"], { timeoutMs: 40_000 });
    expect(first.stdout).toMatch(/^ {2}\[ok {2}\] /);
    expect(first.stdout).not.toContain("Was working on");

    // A `PATH` with hardly more than the runtime of this program.
    const bare = join(sandbox.home, "bare");
    mkdirSync(bare);
    // The program itself needs Node.js to start. Since nothing else is in this folder, git can't
    // be found.
    symlinkSync(process.execPath, join(bare, "node"));
    const { code, stdout, stderr } = await runProgram(sandbox, ["doctor"], {
      env: { PATH: bare },
      timeoutMs: 40_000,
    });
    expect({ code, stderr }).toEqual({ code: 1, stderr: "" });
    expect(stdout.split("\n").slice(0, 4)).toEqual([
      "  [FAIL] git",
      `         Was working on ${day}.`,
      "         Nothing works: worktrees, branches and merges all shell out to git.",
      expect.stringMatching(/^ {9}Fix: ./),
    ]);
    // The number of blocking tools is fixed, but that of degrading ones may be any single digit.
    // Git must come first among the names.
    expect(stdout).toMatch(/\n\n2 blocking, \d degrading — git, .+\n$/);
  });
});
