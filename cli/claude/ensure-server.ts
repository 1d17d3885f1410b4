import { spawn } from "node:child_process";
import { appendFile, open, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { probeClaudeServer } from "../../server/boot/probe-server.js";
import { cliInvocation } from "../../server/lib/self-invocation.js";
import { wait } from "../../server/lib/wait.js";
import { ensureDir } from "../../server/store/json-file.js";
import { getDataDir } from "../../server/store/paths.js";
import { ClaudeCommandError } from "./command-error.js";

export interface ReadyServer {
  port: number;
  version: string | null;
  /** Whether the server wasn't ready at the first check. It may then still be searching for its agents. */
  isFreshlyBooted: boolean;
}

/** A server that this command started. */
export interface StartedServer {
  hasEnded(): boolean;
  /** Where the server's output begins in the log, in bytes. */
  logStart: number;
}

export interface ServerDeps {
  findOwner(): Promise<{ port: number } | null>;
  /** Null if no healthy Plenara server answers. */
  probe(port: number): Promise<{ version: string | null } | null>;
  start(logPath: string): Promise<StartedServer>;
  now(): number;
  sleep(ms: number): Promise<void>;
}

const READY_LIMIT_MS = 30_000;
const POLL_MS = 250;
const LOG_LINES_SHOWN = 20;

const realDeps: ServerDeps = {
  findOwner: findLiveOwner,
  probe: (port) => probeClaudeServer(port),
  start: spawnDetachedServer,
  now: Date.now,
  sleep: wait,
};

/** Finds this machine's server. If there is none, starts one. */
export async function ensureServerRunning(deps: ServerDeps = realDeps): Promise<ReadyServer> {
  const logPath = join(getDataDir(), "logs", "server.log");
  const deadline = deps.now() + READY_LIMIT_MS;
  let started: StartedServer | null = null;
  for (let isFirstCheck = true; ; isFirstCheck = false) {
    // Check this before searching for the owner. If our server has ended because another one is running, the search
    // then finds the other one.
    const hasFailed = started?.hasEnded() ?? false;
    const owner = await deps.findOwner();
    const health = owner && (await deps.probe(owner.port));
    if (health) return { port: owner.port, version: health.version, isFreshlyBooted: !isFirstCheck };
    if ((hasFailed && !owner) || deps.now() >= deadline)
      throw await notReadyError(logPath, started?.logStart);
    if (!owner) started ??= await deps.start(logPath);
    await deps.sleep(POLL_MS);
  }
}

/** Shows only this server's part of the log, because older lines would hide why it didn't start. */
async function notReadyError(logPath: string, logStart = 0): Promise<ClaudeCommandError> {
  const log = await readFile(logPath).catch(() => Buffer.of());
  const lines = log.toString("utf8", logStart).trimEnd().split("\n").slice(-LOG_LINES_SHOWN);
  return new ClaudeCommandError(
    [`The Plenara server did not become ready. Log: ${logPath}`, ...lines].join("\n").trimEnd(),
  );
}

/** Starts a server that continues after this command and its terminal have ended. */
export async function spawnDetachedServer(logPath: string): Promise<StartedServer> {
  await ensureDir(dirname(logPath));
  const log = await open(logPath, "a", 0o600);
  const { exec, args, env } = cliInvocation();
  let hasEnded = false;
  try {
    await log.chmod(0o600);
    const { size: logStart } = await log.stat();
    const child = spawn(exec, [...args, "--no-open"], {
      cwd: homedir(),
      detached: true,
      stdio: ["ignore", log.fd, log.fd],
      env: { ...process.env, ...env },
    });
    child.once("exit", () => {
      hasEnded = true;
    });
    child.once("error", (error) => {
      hasEnded = true;
      appendFile(logPath, `Could not start ${exec}: ${error.message}\n`).catch(() => undefined);
    });
    child.unref();
    return { hasEnded: () => hasEnded, logStart };
  } finally {
    await log.close();
  }
}
