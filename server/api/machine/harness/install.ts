/*
 * Copies the harness from a build's bundle into its home folder and runs its setup.sh there. The
 * reasons to stop early are checked first: opt-out, missing bundle, matching stamp, then a missing
 * tool. After them, a user's edited files are copied aside, the folder is swapped, the script
 * runs, and the stamp is written if it succeeded. A failure becomes the result's `error` and also
 * goes to writeHarnessError, which gets null after a success. describeHarnessSetup turns the
 * result into text.
 */
import { chmod, copyFile, mkdir, readdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { copyDirRecursive } from "../../../agents/worktrees/copy-files.js";
import { isMissing } from "../../../lib/file-error.js";
import { errorMessage } from "../../../lib/log.js";
import { ensureDir } from "../../../store/json-file.js";
import { type InstallerRun, runInstaller } from "../run-installer.js";
import { bundledHarnessCommit, bundledHarnessHash, hasBundledHarness } from "./bundle.js";
import {
  DNA_CHECKOUT,
  harnessHome,
  localHarnessEdits,
  needsHarnessSetup,
  readInstalledStamp,
  writeHarnessError,
  writeInstalledStamp,
  writeManifest,
} from "./home.js";
import { harnessSetupCommand, type SetupCommand, type SetupTools } from "./setup-command.js";

export interface HarnessInstallResult {
  /** Whether the harness's own script ran. */
  ran: boolean;
  ok?: boolean;
  /** Why nothing was installed, although nothing went wrong. */
  skipped?: string;
  /** What went wrong. After a success, the end of the script's output. */
  error?: string;
  /** Files that a user had changed. `preservedAt` is the folder with their copies. */
  localEdits?: string[];
  preservedAt?: string;
}

interface InstallOptions extends Pick<SetupTools, "platform" | "gitBash" | "jq"> {
  optedOut?: boolean;
  /** Whether to install the harness even if this version is already installed. */
  force?: boolean;
}

/**
 * The sentences in reasonOf spell out this limit and the next one as 10 minutes and 8 MiB, so
 * change them together.
 */
const SETUP_LIMIT_MS = 600_000;
const MAX_OUTPUT_BYTES = 8 * 1024 * 1024;
const SUMMARY_LINES = 3;
const SUMMARY_CHARACTERS = 300;
const BACKUPS_KEPT = 3;

/** Installs the harness of this build and runs its setup. Never throws. */
export async function installHarnessFromBundle(
  bundle: string,
  appVersion: string,
  home = harnessHome(),
  options: InstallOptions = {},
): Promise<HarnessInstallResult> {
  if (options.optedOut)
    return { ran: false, skipped: "turned off by teamHarnessSetup: false in config.json" };
  if (!hasBundledHarness(bundle)) return { ran: false, skipped: "no harness bundled in this build" };
  const version = {
    appVersion,
    harnessCommit: await bundledHarnessCommit(bundle),
    harnessHash: await bundledHarnessHash(bundle),
  };
  if (!options.force && !needsHarnessSetup(await readInstalledStamp(home), version)) {
    return { ran: false, skipped: "already installed for this version" };
  }
  // Worked out before anything in the home folder is moved, so a missing tool leaves the installed
  // harness in place.
  const setup = harnessSetupCommand(join(home, "setup.sh"), options);
  if ("error" in setup) return notInstalled(home, setup.error);

  let edits: Pick<HarnessInstallResult, "localEdits" | "preservedAt">;
  try {
    edits = await keepLocalEdits(home, bundle);
    await replaceHome(home, bundle);
  } catch (error) {
    return notInstalled(home, `could not unpack the harness: ${errorMessage(error)}`);
  }
  const { error, summary } = await runSetup(home, setup);
  const installedAt = new Date().toISOString();
  // A script error skips the stamp. If the script succeeded but the stamp can't be written, that
  // error becomes the failure, and `ok` is false although setup.sh exited with 0.
  const failure =
    error ?? (await writeInstalledStamp(home, { ...version, installedAt }).then(() => null, errorMessage));
  await writeHarnessError(home, failure).catch(() => undefined);
  return { ran: true, ok: failure === null, error: failure ?? summary, ...edits };
}

async function notInstalled(home: string, error: string): Promise<HarnessInstallResult> {
  await writeHarnessError(home, error).catch(() => undefined);
  return { ran: false, error };
}

async function keepLocalEdits(home: string, bundle: string) {
  const localEdits = await localHarnessEdits(home, bundle);
  if (localEdits.length === 0) return {};
  // Colons and dots become dashes, because Windows forbids colons in file names: 03:04:05.678Z
  // turns into 03-04-05-678Z. The fixed width makes the names sort by time, which removeOldBackups
  // relies on.
  const preservedAt = `${home}-local-${new Date().toISOString().replace(/[:.]/g, "-")}`;
  for (const path of localEdits) {
    const copy = join(preservedAt, path);
    await mkdir(dirname(copy), { recursive: true });
    await copyFile(join(home, path), copy);
  }
  await removeOldBackups(home);
  return { localEdits, preservedAt };
}

async function removeOldBackups(home: string): Promise<void> {
  const folder = dirname(home);
  const names = await readdir(folder).catch(() => []);
  const backups = names.filter((name) => name.startsWith(`${basename(home)}-local-`)).sort();
  // The names are sorted from old to new, so with five backups this removes the first two, and
  // with three or fewer none. The one just made counts too.
  for (const name of backups.slice(0, -BACKUPS_KEPT)) {
    await rm(join(folder, name), { recursive: true, force: true }).catch(() => undefined);
  }
}

/**
 * Replaces the installed harness with the one in this build. Completes the new one first, and restores the old one if
 * anything fails.
 */
async function replaceHome(home: string, bundle: string): Promise<void> {
  // Both folders are siblings of the home folder, so that the swap is a rename and not a long
  // copy. The process id keeps two running installs from sharing them.
  const next = `${home}-new-${process.pid}`;
  const previous = `${home}-old-${process.pid}`;
  await ensureDir(dirname(home));
  try {
    await copyDirRecursive(bundle, next);
    await chmod(join(next, "setup.sh"), 0o755);
    await writeManifest(next);
    const hadHome = await renameIfThere(home, previous);
    let hadCheckout = false;
    try {
      // Renaming into a missing folder fails with the same code as renaming a missing source, so
      // without this the checkout could pass for absent.
      await mkdir(dirname(join(next, DNA_CHECKOUT)), { recursive: true });
      hadCheckout = await renameIfThere(join(previous, DNA_CHECKOUT), join(next, DNA_CHECKOUT));
      await rename(next, home);
    } catch (error) {
      // Undone in reverse order: the checkout goes back while its old parent still has the name
      // `previous`. It also has to leave `next`, which is deleted below.
      if (hadCheckout) await rename(join(next, DNA_CHECKOUT), join(previous, DNA_CHECKOUT));
      if (hadHome) await rename(previous, home);
      throw error;
    }
  } finally {
    await rm(next, { recursive: true, force: true });
  }
  await rm(previous, { recursive: true, force: true }).catch(() => undefined);
}

async function renameIfThere(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

async function runSetup(home: string, setup: Exclude<SetupCommand, { error: string }>) {
  const run = await runInstaller(setup.command, setup.args, {
    cwd: home,
    env: setup.env,
    timeoutMs: SETUP_LIMIT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  const isDone = run.end === "exited" && run.code === 0;
  const summary = lastLines(`${run.stdout}\n${run.stderr}`);
  return isDone ? { error: null, summary } : { error: reasonOf(run).slice(0, SUMMARY_CHARACTERS), summary };
}

function reasonOf({ end, code, stdout, stderr, reason }: InstallerRun): string {
  if (end === "not-started") return reason;
  if (end === "timeout") return "setup.sh did not end within 10 minutes";
  if (end === "too-much-output") return "setup.sh printed more than 8 MiB";
  // Standard output is the fallback for a script that prints nothing to stderr. If both are blank,
  // the sentence ends after the exit code.
  const words = lastLines(stderr) || lastLines(stdout);
  return `setup.sh ended with exit code ${code}${words && `: ${words}`}`;
}

/**
 * Blank lines are dropped before counting: "a\n\nb\nc\nd\n" gives "b | c | d".
 */
function lastLines(text: string): string {
  const lines = text.split("\n").map((line) => line.trim());
  return lines.filter(Boolean).slice(-SUMMARY_LINES).join(" | ").slice(0, SUMMARY_CHARACTERS);
}

/** Describes the result in one line, for the log and the command line. */
export function describeHarnessSetup(result: HarnessInstallResult): string {
  const { ran, ok, skipped = "nothing to do", error, localEdits = [], preservedAt } = result;
  if (!ran) return error ?? `skipped: ${skipped}`;
  // After a success `error` holds the script's last lines, so they appear in the brackets, or "ok"
  // if the script printed nothing.
  const outcome = ok ? `harness installed (${error || "ok"})` : `harness setup FAILED: ${error}`;
  if (localEdits.length === 0) return outcome;
  const edits = `Overwrote ${localEdits.length} locally edited file(s): ${localEdits.join(", ")}.`;
  return `${outcome}. ${edits} Copied to ${preservedAt}`;
}
