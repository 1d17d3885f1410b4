export type PackageManager = "brew" | "winget" | "apt" | "dnf" | "pacman" | "zypper" | "apk";

export interface InstallCommand {
  command: string;
  args: string[];
  /** The command as a user would type it. */
  display: string;
  /** Whether Plenara can run the command itself. It can't if the command needs a password. */
  runnable: boolean;
}

/** Thrown if Plenara can't install something itself. The message tells the user why. */
export class InstallRefusedError extends Error {
  override name = "InstallRefusedError";
}

/**
 * Returns the names of a package, by package manager. `name` is the one in Homebrew and all Linux package managers,
 * `winget` the one on Windows.
 */
const same = (name: string, winget?: string): Partial<Record<PackageManager, string>> => ({
  brew: name,
  apt: name,
  dnf: name,
  pacman: name,
  zypper: name,
  apk: name,
  ...(winget && { winget }),
});
const NODE = { ...same("nodejs", "OpenJS.NodeJS.LTS"), brew: "node" };

const PACKAGES = new Map<string, Partial<Record<PackageManager, string>>>([
  ["git", same("git", "Git.Git")],
  ["node", NODE],
  ["npx", NODE],
  ["python3", { ...same("python3", "Python.Python.3.12"), pacman: "python" }],
  ["tmux", same("tmux")],
  ["gh", { ...same("gh", "GitHub.cli"), pacman: "github-cli", apk: "github-cli" }],
  ["claude", { brew: "claude-code" }],
  ["git-bash", { winget: "Git.Git" }],
  ["jq", { winget: "jqlang.jq" }],
]);

const LINUX_INSTALLS: Record<Exclude<PackageManager, "brew" | "winget">, string[]> = {
  apt: ["apt-get", "install", "-y"],
  dnf: ["dnf", "install", "-y"],
  pacman: ["pacman", "-S", "--noconfirm"],
  zypper: ["zypper", "install", "-y"],
  apk: ["apk", "add"],
};

export function installCommandFor(id: string, manager: PackageManager | null): InstallCommand | null {
  const name = manager && PACKAGES.get(id)?.[manager];
  if (!manager || !name) return null;
  if (manager === "winget") return wingetCommand(name);
  if (manager === "brew") {
    return commandOf("brew", ["install", ...(id === "claude" ? ["--cask"] : []), name]);
  }
  return { ...commandOf("sudo", [...LINUX_INSTALLS[manager], name]), runnable: false };
}

export function wingetCommand(name: string): InstallCommand {
  const agreements = ["--accept-source-agreements", "--accept-package-agreements"];
  return commandOf("winget", ["install", "--id", name, "-e", "--source", "winget", ...agreements]);
}

function commandOf(command: string, args: string[]): InstallCommand {
  return { command, args, display: [command, ...args].join(" "), runnable: true };
}

/** Returns the command that installs what a failing check needs. Throws if there is none. */
export function pickInstallCommand(
  id: string,
  manager: PackageManager | null,
  failing: readonly { id: string }[],
): InstallCommand {
  if (!failing.some((row) => row.id === id)) {
    throw new InstallRefusedError(`${id} is not failing, so there is nothing to install.`);
  }
  if (!manager) throw new InstallRefusedError("This machine has no supported package manager.");
  const command = installCommandFor(id, manager);
  if (!command) throw new InstallRefusedError(`No package installs ${id} with ${manager}.`);
  if (!command.runnable) {
    throw new InstallRefusedError(
      `${command.display} needs sudo, which cannot be run from here. Run it in a terminal.`,
    );
  }
  return command;
}
