/*
 * Compares the Focus procedures for git status and text search with the bare `git` and `rg`
 * commands in a repository of 50,000 files, and takes the server's longest stops beside as many
 * untracked files. Each measurement gets a site from `withSite`, fills its repository, and then
 * starts a server and a session on that folder. The folder has to be complete before the clock
 * starts, because filling it must not count. The exported rows only refer to the measuring
 * functions, so importing them runs no measurement.
 */
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { FocusSessionStore } from "../server/focus/store/focus-session-store.js";
import { startServer } from "../test/bench/server.js";
import { startWatchedServer } from "./loop-stops.js";
import { compareTimes, type Measured, middleOf, type Row } from "./measure.js";
import { apiOf, fillRepo, run, withSite } from "./site.js";

const FILES = 50_000;
const CHANGED = 200;
const HITS = 2_000;
const ROUNDS = 9;

/**
 * Puts a hundred files in each folder, so file 250 is `part-2/file-250.txt`. `changeFiles` appends
 * to these paths, so they must match the layout that `fillRepo` writes.
 */
const fileOf = (repo: string, at: number) => join(repo, `part-${Math.floor(at / 100)}`, `file-${at}.txt`);

/** Appends a line to `count` files, spread over the whole repository. */
function changeFiles(repo: string, count: number, line: string): void {
  // `count` must divide `FILES`, because a fractional step would give names of files that don't
  // exist. 200 changes touch every 250th file, 2,000 hits every 25th.
  for (let at = 0; at < FILES; at += FILES / count) appendFileSync(fileOf(repo, at), `${line}\n`);
}

const newSession = async (workingProjectDir: string) =>
  (await new FocusSessionStore().createFrom("", { workingProjectDir })).id;

function status(): Promise<Measured> {
  return withSite(async (site) => {
    const { sandbox, repo } = site;
    await fillRepo(site, FILES);
    changeFiles(repo, CHANGED, "Changed.");
    const { focus } = apiOf(await startServer(sandbox));
    const sessionId = await newSession(repo);
    const counts = ["diff", "--numstat", "-z", "--relative"];
    const commands = [
      ["status", "--porcelain=v2", "-z", "--branch", "--untracked-files=all", "--", "."],
      [...counts, "--cached", "-M"],
      counts,
    ];
    // The three commands run at the same time, so the bare time is that of the slowest, not their
    // sum.
    return compareTimes(
      ROUNDS,
      () => Promise.all(commands.map((args) => run("git", args, { cwd: repo }))),
      () => focus.git.status.query({ sessionId }),
    );
  });
}

function search(): Promise<Measured> {
  return withSite(async (site) => {
    const { sandbox, repo } = site;
    await fillRepo(site, FILES);
    changeFiles(repo, HITS, "Here is a needle.");
    const { focus } = apiOf(await startServer(sandbox));
    const sessionId = await newSession(repo);
    const options = { query: "needle", regex: false, caseSensitive: false, wholeWord: false };
    const args = ["--json", "--hidden", "--ignore-case", "--fixed-strings", "-e", options.query, "--", "."];
    // JSON for hits in 2,000 files is long, hence the output buffer of 64 MiB.
    return compareTimes(
      ROUNDS,
      () => run("rg", args, { cwd: repo, maxBuffer: 64 * 1024 * 1024 }),
      () => focus.files.search.query({ sessionId, ...options }),
    );
  });
}

/**
 * Measures the longest stops in a folder full of untracked files, as after installing packages without a `.gitignore`.
 */
function stopsBesideUntracked(): Promise<Measured> {
  return withSite(async ({ sandbox, repo }) => {
    for (let at = 0; at < FILES; at++) {
      // The first file of each hundred creates their folder: file 100 makes `part-1`.
      if (at % 100 === 0) mkdirSync(join(repo, `part-${at / 100}`));
      writeFileSync(fileOf(repo, at), `This is file ${at}.\n`);
    }
    const server = await startWatchedServer(sandbox);
    const { focus } = apiOf(server);
    const sessionId = await newSession(repo);
    // Each of the files contains this word, so the search can hit all 50,000.
    const options = { query: "file", regex: false, caseSensitive: true, wholeWord: false };
    // The first call makes the server load its procedures, which must not count.
    await focus.git.branches.query({ sessionId });
    const rounds: Measured[] = [];
    for (let round = 0; round < 3; round++) {
      // Each round counts stops from its own start, so neither the loading above nor an earlier
      // round adds to it.
      const begin = Date.now();
      await focus.git.status.query({ sessionId });
      await focus.files.listDir.query({ sessionId, path: "" });
      await focus.files.search.query({ sessionId, ...options });
      await focus.git.addedTodos.query({ sessionId });
      rounds.push(server.longestStops(begin));
    }
    return middleOf(rounds);
  });
}

export const focusFolderRows: Row[] = [
  {
    path: `focus.git.status, ${FILES} files, ${CHANGED} changed`,
    tool: "its three git commands",
    unit: "ms",
    aim: { times: 1.5 },
    measure: status,
  },
  {
    path: `focus.files.search, ${HITS} hits in ${FILES} files`,
    tool: "rg --json",
    unit: "ms",
    aim: { more: 30 },
    measure: search,
  },
  {
    path: `longest stop: status to search, ${FILES} untracked`,
    tool: "a process without work",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stopsBesideUntracked,
  },
];
