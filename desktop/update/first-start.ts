import { type ChildProcess, spawn } from "node:child_process";
import { constants } from "node:os";
import { join } from "node:path";
import { errorMessage } from "../../server/lib/log.js";
import { realRoot } from "../../server/lib/program.js";
import { wait } from "../../server/lib/wait.js";
import { EMBEDDED_SHUTDOWN_CAP_MS } from "../start/choose-server-mode.js";
import {
  hasStarted,
  installationOf,
  nodeOf,
  restoreRunningVersion,
  versionIn,
  versionOnTrial,
} from "./installation.js";

const FIRST_WINDOW_LIMIT_MS = 60_000;
const KILL_AFTER_MS = EMBEDDED_SHUTDOWN_CAP_MS + 2_000;
const OUTPUT_GRACE_MS = 500;
const KEPT_CHARACTERS = 4_000;
const SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

interface FirstStartOptions {
  log(line: string): void;
  /** Only set by tests. Defaults to the folder of the running version. */
  root?: string;
  limitMs?: number;
}

/** Either the new version ran and has ended, or it didn't start and the previous version is the current one again. */
export type FirstStart = { exitCode: number } | { failedVersion: string };

/**
 * Starts a version that an update has installed but that hasn't shown a window yet. Waits until it ends, so that this
 * process ends together with the application. Null if there is no such version.
 */
export async function startNewVersion({
  log,
  root = realRoot(),
  limitMs = FIRST_WINDOW_LIMIT_MS,
}: FirstStartOptions): Promise<FirstStart | null> {
  const installation = installationOf(root);
  const folder = versionOnTrial(installation);
  if (!folder) return null;
  const version = versionIn(folder) ?? "";
  log(`starting ${version} for the first time`);
  const program = [join(folder, "dist", "desktop.js"), ...process.argv.slice(2)];
  const child = spawn(nodeOf(folder), program, { stdio: ["inherit", "inherit", "pipe"] });
  let isAsked = false;
  const passOn = (signal: NodeJS.Signals) => {
    isAsked = true;
    child.kill(signal);
  };
  for (const signal of SIGNALS) process.on(signal, passOn);
  const lastWords = listenTo(child);
  const ended = endOf(child);
  const inTime = await Promise.race([ended, wait(limitMs, { unref: true })]);
  const isLate = inTime === undefined && !hasStarted(installation, folder);
  if (isLate) await end(child, ended);
  const exitCode = await ended;
  if (!isLate && (exitCode === 0 || isAsked || hasStarted(installation, folder))) return { exitCode };
  for (const signal of SIGNALS) process.off(signal, passOn);
  const why = isLate ? `no window within ${limitMs / 1000} seconds` : `exit code ${exitCode}`;
  log(`${version} did not start: ${why}\n${await lastWords()}`.trimEnd());
  try {
    restoreRunningVersion(installation);
  } catch (error) {
    // Only log the error. The next start will try the new version again, and end here again.
    log(`update error: ${errorMessage(error)}`);
  }
  return { failedVersion: version };
}

/**
 * Keeps the end of what a program prints to its standard error. If it fails before it can write its log, this is the
 * only explanation.
 */
function listenTo({ stderr }: ChildProcess): () => Promise<string> {
  let text = "";
  stderr?.setEncoding("utf8").on("data", (piece: string) => {
    process.stderr.write(piece);
    text = (text + piece).slice(-KEPT_CHARACTERS);
  });
  const closed = new Promise((resolve) => stderr?.once("close", resolve));
  return async () => {
    // Don't wait long, because processes that the program has started may still hold its output open.
    await Promise.race([closed, wait(OUTPUT_GRACE_MS, { unref: true })]);
    return text;
  };
}

/** Returns the exit code as a shell reports it. A signal becomes a number above 128. */
function endOf(child: ChildProcess): Promise<number> {
  return new Promise((resolve) => {
    child.once("error", () => resolve(127));
    child.once("exit", (code, signal) => resolve(code ?? 128 + (signal ? constants.signals[signal] : 0)));
  });
}

async function end(child: ChildProcess, ended: Promise<unknown>): Promise<void> {
  child.kill("SIGTERM");
  await Promise.race([ended, wait(KILL_AFTER_MS, { unref: true })]);
  child.kill("SIGKILL");
}
