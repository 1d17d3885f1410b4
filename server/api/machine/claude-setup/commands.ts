import { claudeInstallLine } from "../../../agents/agent/install-claude.js";
import { type SpawnForm, windowsShimSpawn } from "../../../lib/process/windows-shim.js";

export interface InstallCommand {
  command: string;
  args: string[];
}

export function claudeInstallCommand(platform: NodeJS.Platform): InstallCommand {
  // A login shell, so that the installer sees the search path that the user's terminals have.
  const line = claudeInstallLine(platform);
  if (platform !== "win32") return { command: "/bin/bash", args: ["-lc", line] };
  return { command: "powershell", args: ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command", line] };
}

/** Without arguments the agent shows its first run, which signs the user in. */
export function claudeLoginCommand(path: string, platform: NodeJS.Platform): SpawnForm {
  return platform === "win32" ? windowsShimSpawn(path, []) : { command: path, args: [] };
}
