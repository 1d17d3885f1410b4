/*
 * Answers clients from the last dependency check, and installs packages or registers MCP servers
 * to fix what it found. The status only reads the stored result, while both operations that change
 * the machine run the check again before they return. Status and install share pickInstallCommand,
 * so for the same check the ids offered as installable are those that an install accepts.
 */
import { isPackagedBuild } from "../../../lib/program.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { ServerContext } from "../../context.js";
import { ensureHarnessMcps } from "../harness/index.js";
import { runInstaller } from "../run-installer.js";
import { dependencyCheckInput, getLastDependencyCheck, runBootDependencyCheck } from "./check.js";
import {
  type InstallCommand,
  InstallRefusedError,
  type PackageManager,
  pickInstallCommand,
} from "./install-commands.js";
import type { DependencyLevel, DependencyRow } from "./rows.js";
import { refreshWindowsPath } from "./windows-path.js";

export interface DependencyStatus {
  /** Whether the first check is still running. */
  pending: boolean;
  /**
   * Also holds the rows that only teams need, marked by isForTeams, although the summary and the
   * log leave those out.
   */
  problems: {
    id: string;
    label: string;
    level: DependencyLevel;
    consequence: string | null;
    remedy: string | null;
    isForTeams: boolean;
  }[];
  /**
   * What worked in the record before and fails now. A tool that has never worked is only in
   * problems.
   */
  newlyMissing: { id: string; label: string; lastSeenOk: string | null }[];
  /** The ids of the problems that `install` can fix. */
  installable?: string[];
}

/**
 * Ten minutes.
 */
const INSTALL_LIMIT_MS = 600_000;

export function dependencyStatus(): DependencyStatus {
  const last = getLastDependencyCheck();
  // Leaves out installable, so a client can tell "not known yet" from an empty list.
  if (!last) return { pending: true, problems: [], newlyMissing: [] };
  const failing = failingRows(last.results);
  return {
    pending: false,
    problems: failing.map(({ id, label, level, consequence = null, remedy = null, isForTeams = false }) => ({
      id,
      label,
      level,
      consequence,
      remedy,
      isForTeams,
    })),
    newlyMissing: last.diff.newlyMissing.map(({ id, label, lastSeenOk }) => ({ id, label, lastSeenOk })),
    installable: failing.map(({ id }) => id).filter((id) => isInstallable(id, last.packageManager, failing)),
  };
}

function failingRows(rows: readonly DependencyRow[]): DependencyRow[] {
  return rows.filter(({ level }) => level !== "ok");
}

/**
 * Tries the real choice and takes a refusal as no. With apt, git isn't installable because its
 * command needs sudo.
 */
function isInstallable(
  id: string,
  manager: PackageManager | null,
  failing: readonly DependencyRow[],
): boolean {
  try {
    pickInstallCommand(id, manager, failing);
    return true;
  } catch {
    return false;
  }
}

/**
 * Installs what a failing check needs. If the package manager fails, returns its output instead of throwing, because
 * the user needs to read that.
 */
export async function installDependency(
  { config }: Pick<ServerContext, "config">,
  { checkId }: { checkId: string },
) {
  const last = getLastDependencyCheck();
  if (!last) throw new RpcError("PRECONDITION_FAILED", "The dependency check has not finished yet.");
  // The client sends only an id. The command comes from the package table, and only if that check
  // failed last time.
  const command = commandOrRefusal(checkId, last.packageManager, failingRows(last.results));
  const { ok, output } = await runInstallCommand(command);
  // A running process keeps the PATH it started with, so the check below could miss what winget
  // has just installed. This has to come first.
  if (process.platform === "win32" && command.command === "winget" && ok) await refreshWindowsPath();
  // Runs after a failed install too, since that may have changed something.
  await runBootDependencyCheck(dependencyCheckInput(config));
  return { ok, command: command.display, output };
}

/**
 * Gives the user the text of a refusal. Other errors pass through unchanged.
 */
function commandOrRefusal(...choice: Parameters<typeof pickInstallCommand>): InstallCommand {
  try {
    return pickInstallCommand(...choice);
  } catch (error) {
    if (error instanceof InstallRefusedError) throw new RpcError("PRECONDITION_FAILED", error.message);
    throw error;
  }
}

export async function runInstallCommand(
  { command, args }: InstallCommand,
  timeoutMs = INSTALL_LIMIT_MS,
): Promise<{ ok: boolean; output: string }> {
  const { end, code, output, reason } = await runInstaller(command, args, { timeoutMs });
  // Both must hold, so a run that was ended early isn't ok. The reason follows the output without
  // a separator.
  return { ok: end === "exited" && code === 0, output: `${output}${reason}`.trim() };
}

export async function recheckDependencies({ config }: Pick<ServerContext, "config">) {
  // Register the MCP servers that the server's start would register. Claude Code doesn't have them yet if the user has
  // just installed it.
  if (isPackagedBuild()) await ensureHarnessMcps();
  // Has to follow the registration, or servers that were just added would still count as missing.
  await runBootDependencyCheck(dependencyCheckInput(config));
  return { ok: true };
}
