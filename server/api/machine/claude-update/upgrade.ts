/*
 * Chooses the upgrade command for an install method, runs it with a time limit and words the
 * message for a failed run. A run that timed out or never started is turned into the same shape as
 * one that exited, with a shell's exit code and a note in its errors. That way callers need to
 * look only at the exit code, and the description works for all three endings.
 */
import { claudeInstallLine } from "../../../agents/agent/install-claude.js";
import { claudeInstallCommand, type InstallCommand } from "../claude-setup/commands.js";
import { runInstaller } from "../run-installer.js";
import type { InstallMethod } from "./install-method.js";
import { npmProgram } from "./latest-version.js";

export interface UpgradeRun {
  stdout: string;
  stderr: string;
  exitCode: number;
}

const UPGRADE_LIMIT_MS = 600_000;
/** The exit codes that shells use for a command that ran out of time, and for one that couldn't be started. */
const TIMED_OUT = 124;
const NOT_STARTED = 127;
const LINES_SHOWN = 4;

export function upgradeCommand(method: InstallMethod, platform: NodeJS.Platform): InstallCommand | null {
  switch (method) {
    case "brew":
      return { command: "brew", args: ["upgrade", "claude-code"] };
    case "npm":
      return { command: npmProgram(platform), args: ["install", "-g", "@anthropic-ai/claude-code@latest"] };
    case "installer":
      // Windows gets the same command as the first setup, since the line below needs bash.
      if (platform === "win32") return claudeInstallCommand(platform);
      // Without pipefail a failed download would count as an upgrade.
      return { command: "bash", args: ["-o", "pipefail", "-c", claudeInstallLine(platform)] };
    case "unknown":
      return null;
  }
}

/** Returns why the upgrade has to wait: Windows can't replace a running program. Null if it needn't wait. */
export function upgradeBlockedReason(platform: NodeJS.Platform, liveTerminals: number): string | null {
  const isBlocked = platform === "win32" && liveTerminals > 0;
  return isBlocked ? "Close the running sessions, then update Claude Code." : null;
}

/**
 * Reports a failure through the exit code: 0 means that the command succeeded.
 */
export async function runUpgrade(
  { command, args }: InstallCommand,
  timeoutMs = UPGRADE_LIMIT_MS,
): Promise<UpgradeRun> {
  const { end, code, stdout, stderr, reason } = await runInstaller(command, args, { timeoutMs });
  // Puts the note on a line of its own: "a" and "a\n" both give "a", a line break and the note.
  // Empty errors give just the note.
  const explained = (line: string) =>
    stderr && !stderr.endsWith("\n") ? `${stderr}\n${line}` : stderr + line;
  if (end === "timeout") {
    return { stdout, stderr: explained(`[timeout after ${timeoutMs}ms]`), exitCode: TIMED_OUT };
  }
  if (end === "not-started") return { stdout, stderr: explained(reason), exitCode: NOT_STARTED };
  return { stdout, stderr, exitCode: code };
}

/** Returns the text after "Upgrade failed: ". */
export function describeUpgradeFailure({ stdout, stderr, exitCode }: UpgradeRun): string {
  // Errors made up only of whitespace don't count, so the output is used instead.
  const text = stderr.trim() ? stderr : stdout;
  // The m flag lets the pattern match a line anywhere in the text, and \r? allows for Windows line
  // ends.
  if (/^npm (?:ERR!|error) code EACCES\r?$/m.test(text)) {
    // The path is matched lazily, so that a carriage return at the end doesn't become part of the
    // folder's name.
    const folder = /^npm (?:ERR!|error) path (.+?)\r?$/m.exec(text)?.[1] ?? "its global install folder";
    return (
      `exit ${exitCode}\nnpm has no permission to write ${folder}, so the upgrade cannot run as you. Reinstall ` +
      `Claude Code with the native installer (${claudeInstallLine(process.platform)}), which installs to your home folder and ` +
      "upgrades without root."
    );
  }
  const lines = text
    .split("\n")
    .map((line) => line.trimEnd())
    .filter(Boolean);
  // Empty lines are gone by now, so they don't use up the four places. Without any text only the
  // exit code remains, as in "exit 1".
  return [`exit ${exitCode}`, ...lines.slice(-LINES_SHOWN)].join("\n");
}
