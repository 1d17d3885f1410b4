import { claudeInstallLine } from "../../../agents/agent/install-claude.js";
import { type SpawnForm, windowsShimSpawn } from "../../../lib/process/windows-shim.js";

export interface InstallCommand {
  command: string;
  args: string[];
}

export function claudeInstallCommand(platform: NodeJS.Platform): InstallCommand {
  // On macOS and Linux, use a login shell, so that the installer has the same `PATH` as the user's terminals.
  const line = claudeInstallLine(platform);
  if (platform !== "win32") return { command: "/bin/bash", args: ["-lc", line] };
  return { command: "powershell", args: ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command", line] };
}

/** Without arguments, the agent starts its first-run setup, where the user signs in. */
export function claudeLoginCommand(path: string, platform: NodeJS.Platform): SpawnForm {
  return platform === "win32" ? windowsShimSpawn(path, []) : { command: path, args: [] };
}
