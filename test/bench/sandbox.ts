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

export interface SandboxOptions {
  /**
   * The tools to replace. `claude` and `cursor-agent` are always replaced. Defaults to all tools except `npm` and
   * `npx`.
   */
  standIns?: readonly StandIn[];
  /** More variables for the programs of this sandbox. `undefined` removes one. */
  env?: Record<string, string | undefined>;
  /** Also uses this environment for the test's own process until the sandbox closes. */
  apply?: boolean;
  /** Keeps a sandbox that a test opens until the end of the file. Otherwise it closes after that test. */
  forFile?: boolean;
}

/** An isolated home folder, data directory and environment for one test. */
export interface Sandbox {
  /** Must be short, because the path of a socket can't be longer than 108 bytes. */
  root: string;
  home: string;
  dataDir: string;
  worktreeDir: string;
  runDir: string;
  tmuxDir: string;
  claudeConfigDir: string;
  tmpDir: string;
  /** Contains the stand-ins. It is the first folder in `PATH`. */
  binDir: string;
  /** Where the stand-in agents read their settings and write their logs. */
  agentDir: string;
  /** The complete environment for programs in this sandbox. */
  env: Record<string, string>;
  forFile: boolean;
  /** Registers what has to end before the sandbox is deleted. Runs on close, the last one first. */
  onClose(end: () => Promise<unknown> | unknown): void;
  /** Ends everything that the bench started. Throws if any other process is still running. */
  close(): Promise<void>;
}

const PREFIX = "pl-";
const PARENT = "/tmp";
/** The address for services that tests must not reach. A test that needs a service sets its own address. */
const NOWHERE = "http://127.0.0.1:9";

const openSandboxes = new Set<Sandbox>();

/** Returns the sandboxes that are open now, the newest last. */
export function listOpenSandboxes(): readonly Sandbox[] {
  return [...openSandboxes];
}

/** Returns the sandbox that every test file has. Its environment is that of the test's process. */
export function fileSandbox(): Sandbox {
  const [first] = openSandboxes;
  if (!first) throw new Error("No place is open: test/setup.ts did not run.");
  return first;
}

/**
 * Opens a sandbox. Inside a test, it closes after that test, otherwise after the test file. Tests may also call
 * `close()`
 * earlier.
 */
export function openSandbox(options: SandboxOptions = {}): Sandbox {
  const root = mkdtempSync(join(PARENT, PREFIX));
  // Stores which process uses this sandbox, so that a later run can delete it if that process was killed.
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

  const sandbox: Sandbox = {
    ...paths,
    env,
    forFile: options.forFile ?? false,
    onClose: (end) => void endings.push(end),
    close() {
      closing ??= closeSandbox(root, endings).finally(() => {
        restore?.();
        openSandboxes.delete(sandbox);
      });
      return closing;
    },
  };
  openSandboxes.add(sandbox);
  return sandbox;
}

/**
 * Lower than the ports that the system gives to outgoing connections. Otherwise one of those could take the port before
 * the server does.
 */
const PORTS = { from: 12_000, count: 18_000 };

/** Returns a free port of the loopback address. No other test of this run gets the same one. */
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
      // Another test has taken the port in the meantime.
    }
  }
}

/**
 * Returns a folder that all test files of a run share. It is deleted like an abandoned sandbox after the test runner
 * has
 * ended.
 */
function runFolder(name: string): string {
  const folder = join(PARENT, `${PREFIX}${name}-${process.ppid}`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "owner"), String(process.ppid));
  return folder;
}

/**
 * Runs work that has the same result in all test files of a run, so that only the first file does it. Files that start
 * at the same time may all do it.
 */
export function oncePerRun(work: () => void): void {
  if (existsSync(join(PARENT, `${PREFIX}run-${process.ppid}`))) return;
  work();
  runFolder("run");
}

/** Deletes sandboxes whose test process no longer exists, for example because it was killed. */
export function sweepAbandonedSandboxes(): void {
  for (const name of readdirSync(PARENT)) {
    if (!name.startsWith(PREFIX)) continue;
    const root = join(PARENT, name);
    const owner = readOwner(root);
    if (owner !== undefined && !isAlive(owner)) discardSandbox(root);
  }
}

/** Ends everything that runs in the sandbox and deletes it, without waiting. */
export function discardSandbox(root: string): void {
  endTmuxServers(root);
  endContainers(root);
  killProcesses(processesOf(root));
  rmSync(root, { recursive: true, force: true, maxRetries: 3 });
}

async function closeSandbox(root: string, endings: (() => unknown)[]): Promise<void> {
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

/** Terminals continue after the program ends, so this ends their tmux servers, by their sockets. */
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
 * Writes a git identity, and shell profiles that put the stand-ins first again. That is needed because the system's own
 * profiles set `PATH` in every login shell.
 */
function writeHome(home: string, binDir: string): void {
  writeFileSync(
    join(home, ".gitconfig"),
    "[user]\n\tname = Test Person\n\temail = person@example.test\n[init]\n\tdefaultBranch = main\n" +
      // Git's maintenance in the background would still run after the command has ended.
      '[gc]\n\tauto = 0\n[maintenance]\n\tauto = false\n[protocol "file"]\n\tallow = always\n',
  );
  const profile = `PATH="${binDir}:$PATH"\nexport PATH\n`;
  for (const name of [".profile", ".bashrc", ".zprofile", ".zshrc"]) writeFileSync(join(home, name), profile);
}

type Paths = Omit<Sandbox, "env" | "forFile" | "onClose" | "close">;

/** Starts with an empty environment, so that it contains no tokens or settings of the user who runs the tests. */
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
    // Tests don't lose power, and waiting for the disk would slow down thousands of commits. The benchmarks do wait for
    // it.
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

/**
 * Returns the search path of the user who runs the tests, without the folders of other sandboxes. Also leaves out
 * folders
 * that contain a real agent, unless they contain `node` too.
 */
function searchPath(): string[] {
  const folders = (process.env.PATH ?? "").split(delimiter).filter((folder) => folder.startsWith("/"));
  return [...new Set(folders)].filter(
    (folder) =>
      !folder.startsWith(join(PARENT, PREFIX)) &&
      (existsSync(join(folder, "node")) || !existsSync(join(folder, "claude"))),
  );
}

/** Variables that the test runner needs in its own process. */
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
