import { installCommandFor, type PackageManager } from "./install-commands.js";
import type { DependencyProbe } from "./probe.js";

export const HOMEBREW = "https://brew.sh";

/** For each check, the field of the probe that says whether the tool exists. */
const TOOL_FACTS = new Map<string, keyof DependencyProbe>([
  ["git", "git"],
  ["node", "node"],
  ["npx", "npx"],
  ["python3", "python3"],
  ["tmux", "tmux"],
  ["gh", "gh"],
  ["claude", "claudeCli"],
  ["brew", "brew"],
  ["git-bash", "gitBash"],
  ["jq", "jq"],
]);

/**
 * Returns the command that installs a missing tool. If there is no package manager, explains how to get one. Null if
 * the tool exists, or if neither helps.
 */
export function remedyFor(id: string, probe: DependencyProbe): string | null {
  const fact = TOOL_FACTS.get(id);
  if (!fact || probe[fact]) return null;
  const command = installCommandFor(id, probe.packageManager);
  if (command) return command.display;
  const couldHelp = probe.packageManager === null && installCommandFor(id, usualManager(probe.platform));
  return couldHelp ? packageManagerHint(probe.platform) : null;
}

function usualManager(platform: NodeJS.Platform): PackageManager | null {
  if (platform === "darwin") return "brew";
  if (platform === "win32") return "winget";
  return platform === "linux" ? "apt" : null;
}

export function packageManagerHint(platform: NodeJS.Platform): string | null {
  if (platform === "darwin") return `Install Homebrew from ${HOMEBREW}, then the commands above will work.`;
  if (platform === "win32") return "Install App Installer from the Microsoft Store, which provides winget.";
  if (platform !== "linux") return null;
  return (
    "No supported package manager found (apt, dnf, pacman, zypper or apk). Install these with whatever this " +
    "distribution uses."
  );
}
