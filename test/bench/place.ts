import { spawnSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { userInfo } from "node:os";
import { delimiter, join } from "node:path";
import { isPortFree } from "../../server/lib/is-port-free.js";
import { isAlive, killProcesses, processesOf, processesThatStay } from "./processes.js";
import { endContainers, installStandIns, type StandIn, standInsByDefault } from "./stand-ins.js";

export interface PlaceOptions {
  /** The tools that are replaced; `claude` and `cursor-agent` always are. Default: all but `npm` and `npx`. */
  standIns?: readonly StandIn[];
  /** More variables for the programs of this place; `undefined` takes one away. */
  env?: Record<string, string | undefined>;
  /** Also gives this environment to the test's own process, until the place is closed. */
  apply?: boolean;
  /** A place opened inside a test closes after that test, unless it is to serve the whole file. */
  forFile?: boolean;
}

/** A home, data directory and environment that belong to one test alone. */
export interface Place {
  /** Short, since a socket's path ends at 108 bytes. */
  root: string;
  home: string;
  dataDir: string;
  worktreeDir: string;
  runDir: string;
  tmuxDir: string;
  claudeConfigDir: string;
  tmpDir: string;
  /** The stand-ins, first on `PATH`. */
  binDir: string;
  /** Where the stand-in agents read their orders and write their logs. */
  agentDir: string;
  /** The whole environment of programs that run here. */
  env: Record<string, string>;
  forFile: boolean;
  /** What has to end before the place goes: called on close, the last one first. */
  onClose(end: () => Promise<unknown> | unknown): void;
  /** Ends what the bench started, then fails when any other process is left. */
  close(): Promise<void>;
}

const PREFIX = "pl-";
const PARENT = "/tmp";
/** Stands for services that no test may reach; a test that needs one puts its own there. */
const NOWHERE = "http://127.0.0.1:9";

const openPlaces = new Set<Place>();

/** The places that are open now, the newest last. */
export function placesOpen(): readonly Place[] {
  return [...openPlaces];
}

/** The place that the running test file has by itself; its environment is that of the test's process. */
export function filePlace(): Place {
  const [first] = openPlaces;
  if (!first) throw new Error("No place is open: test/setup.ts did not run.");
  return first;
}

/**
 * Opens a place. Inside a test it is closed by itself after that test, outside after the test file; `close()`
 * may come earlier.
 */
export function openPlace(options: PlaceOptions = {}): Place {
  const root = mkdtempSync(join(PARENT, PREFIX));
  // Says whose place it is, so that a later run can clear away what a killed one left.
  writeFileSync(join(root, "owner"), String(process.pid));
  const folder = (name: string) => {
    mkdirSync(join(root, name), { mode: 0o700 });
    return join(root, name);
  };
  const home = folder("home");
  const paths = {
    root,
    home,
    dataDir: folder("data"),
    worktreeDir: folder("trees"),
    runDir: folder("runs"),
    tmuxDir: folder("tmux"),
    claudeConfigDir: folder("home/.claude"),
    tmpDir: folder("tmp"),
    binDir: folder("bin"),
    agentDir: folder("agent"),
  };
  installStandIns(paths.root, paths.binDir, options.standIns ?? standInsByDefault);
  writeHome(home, paths.binDir);

  const env = environmentOf(paths, options.env ?? {});
  const restore = options.apply ? applyEnvironment(env) : undefined;
  const endings: (() => unknown)[] = [];
  let closing: Promise<void> | undefined;

  const place: Place = {
    ...paths,
    env,
    forFile: options.forFile ?? false,
    onClose: (end) => void endings.push(end),
    close() {
      closing ??= closePlace(root, endings).finally(() => {
        restore?.();
        openPlaces.delete(place);
      });
      return closing;
    },
  };
  openPlaces.add(place);
  return place;
}

/** Below those that the system gives to connections: in the moment before a server binds it, no other gets it. */
const PORTS = { from: 12_000, count: 18_000 };

/** A free port of the loopback address, which no other test of this run gets. */
export async function freePort(): Promise<number> {
  const claims = runFolder("ports");
  for (;;) {
    const port = PORTS.from + Math.floor(Math.random() * PORTS.count);
    const claim = join(claims, String(port));
    if (existsSync(claim) || !(await isPortFree(port))) continue;
    try {
      writeFileSync(claim, "", { flag: "wx" });
      return port;
    } catch {
      // Another test was quicker.
    }
  }
}

/** Belongs to all test files of a run, and is cleared away like an abandoned place once the test runner has ended. */
function runFolder(name: string): string {
  const folder = join(PARENT, `${PREFIX}${name}-${process.ppid}`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "owner"), String(process.ppid));
  return folder;
}

/** Does what is the same for all test files of a run in the first of them alone. */
export function oncePerRun(work: () => void): void {
  if (existsSync(join(PARENT, `${PREFIX}run-${process.ppid}`))) return;
  work();
  runFolder("run");
}

/** Takes away what is left of places whose test process is gone, as after a kill. */
export function sweepAbandonedPlaces(): void {
  for (const name of readdirSync(PARENT)) {
    if (!name.startsWith(PREFIX)) continue;
    const root = join(PARENT, name);
    const owner = readOwner(root);
    if (owner !== undefined && !isAlive(owner)) discardPlace(root);
  }
}

/** The way out when there is no time to wait: ends all that runs in the place, and removes it. */
export function discardPlace(root: string): void {
  endTmuxServers(root);
  endContainers(root);
  killProcesses(processesOf(root));
  rmSync(root, { recursive: true, force: true, maxRetries: 3 });
}

async function closePlace(root: string, endings: (() => unknown)[]): Promise<void> {
  const errors: unknown[] = [];
  for (const end of endings.reverse()) {
    try {
      await end();
    } catch (error) {
      errors.push(error);
    }
  }
  endTmuxServers(root);
  endContainers(root);
  const left = await processesThatStay(() => processesOf(root));
  killProcesses(left);
  rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
  if (left.length > 0) errors.push(leftOverError(left));
  if (errors.length === 1) throw errors[0];
  if (errors.length > 1) throw new AggregateError(errors, errors.map(String).join("\n"));
}

export function leftOverError(left: readonly { pid: number; command: string }[]): Error {
  const lines = left.map(({ pid, command }) => `  ${pid} ${command.slice(0, 300)}`);
  return new Error(`Left running after the test:\n${lines.join("\n")}`);
}

/** Terminals outlive the program on purpose, so their servers are ended here, by their sockets. */
export function endTmuxServers(root: string): void {
  const folder = join(root, "tmux");
  if (!existsSync(folder)) return;
  for (const user of readdirSync(folder)) {
    for (const socket of readdirSync(join(folder, user))) {
      spawnSync("tmux", ["-S", join(folder, user, socket), "kill-server"], { stdio: "ignore" });
    }
  }
}

function readOwner(root: string): number | undefined {
  try {
    return Number(readFileSync(join(root, "owner"), "utf8")) || undefined;
  } catch {
    return undefined;
  }
}

/**
 * A git identity, and shell profiles that put the stand-ins first again: the system's own profiles set `PATH`
 * anew in every login shell.
 */
function writeHome(home: string, binDir: string): void {
  writeFileSync(
    join(home, ".gitconfig"),
    "[user]\n\tname = Test Person\n\temail = person@example.test\n[init]\n\tdefaultBranch = main\n" +
      // Housekeeping in the background would outlive the command that started it.
      '[gc]\n\tauto = 0\n[maintenance]\n\tauto = false\n[protocol "file"]\n\tallow = always\n',
  );
  const profile = `PATH="${binDir}:$PATH"\nexport PATH\n`;
  for (const name of [".profile", ".bashrc", ".zprofile", ".zshrc"]) writeFileSync(join(home, name), profile);
}

type Paths = Omit<Place, "env" | "forFile" | "onClose" | "close">;

/** Built from nothing, so that no token or setting of the person who runs the tests gets in. */
function environmentOf(paths: Paths, more: Record<string, string | undefined>): Record<string, string> {
  const { username } = userInfo();
  const env: Record<string, string | undefined> = {
    HOME: paths.home,
    USER: username,
    LOGNAME: username,
    SHELL: existsSync("/bin/bash") ? "/bin/bash" : "/bin/sh",
    PATH: [paths.binDir, ...searchPath()].join(delimiter),
    LANG: "C.UTF-8",
    TERM: "xterm-256color",
    PLENARA_DATA_DIR: paths.dataDir,
    PLENARA_WORKTREE_DIR: paths.worktreeDir,
    PLENARA_RUN_DIR: paths.runDir,
    PLENARA_KEYCHAIN: "off",
    // No test cuts the power, and each of thousands of commits would wait for the disk. The bench measures that.
    GIT_TEST_FSYNC: process.env.VITEST ? "false" : undefined,
    TMUX_TMPDIR: paths.tmuxDir,
    CLAUDE_CONFIG_DIR: paths.claudeConfigDir,
    TMPDIR: paths.tmpDir,
    PLENARA_STAND_IN_DIR: paths.agentDir,
    PLENARA_CLAUDE_API_URL: NOWHERE,
    PLENARA_CLOCKIFY_API_URL: NOWHERE,
    PLENARA_CLAUDE_INSTALL_URL: NOWHERE,
    PLENARA_GITHUB_API_URL: NOWHERE,
    PLENARA_GOOGLE_ACCOUNTS_URL: NOWHERE,
    PLENARA_GOOGLE_ADS_URL: NOWHERE,
    PLENARA_GOOGLE_OAUTH_URL: NOWHERE,
    PLENARA_GMAIL_URL: NOWHERE,
    PLENARA_DRIVE_URL: NOWHERE,
    ...more,
  };
  return Object.fromEntries(
    Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined),
  );
}

/** The tester's own search path without other places and without folders that hold an agent of theirs. */
function searchPath(): string[] {
  const folders = (process.env.PATH ?? "").split(delimiter).filter((folder) => folder.startsWith("/"));
  return [...new Set(folders)].filter(
    (folder) =>
      !folder.startsWith(join(PARENT, PREFIX)) &&
      (existsSync(join(folder, "node")) || !existsSync(join(folder, "claude"))),
  );
}

/** What the test runner itself needs in its own process. */
const RUNNER_VARIABLE =
  /^(VITEST|VITE_|NODE_|TEST$|MODE$|DEV$|PROD$|SSR$|BASE_URL$|CI$|FORCE_COLOR$|NO_COLOR$)/;

function applyEnvironment(env: Record<string, string>): () => void {
  const before = { ...process.env };
  const replace = (next: NodeJS.ProcessEnv) => {
    for (const name of Object.keys(process.env)) {
      if (!(name in next) && !RUNNER_VARIABLE.test(name)) delete process.env[name];
    }
    Object.assign(process.env, next);
  };
  replace(env);
  return () => replace(before);
}
