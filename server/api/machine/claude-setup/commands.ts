import { ENDPOINTS } from "../../../lib/endpoints.js";
import { type SpawnForm, windowsShimSpawn } from "../../../lib/process/windows-shim.js";

export interface InstallCommand {
  command: string;
  args: string[];
}

/** Downloads the vendor's installer of the agent and runs it. */
export function installerLine(): string {
  return `curl -fsSL ${installerUrl(ENDPOINTS.claudeInstaller)} | bash`;
}

function installerUrl(builtIn: string): string {
  return process.env.PLENARA_CLAUDE_INSTALL_URL || builtIn;
}

export function claudeInstallCommand(platform: NodeJS.Platform): InstallCommand {
  // A login shell, so that the installer sees the search path that the user's terminals have.
  if (platform !== "win32") return { command: "/bin/bash", args: ["-lc", installerLine()] };
  const line = `irm ${installerUrl(ENDPOINTS.claudeWindowsInstaller)} | iex`;
  return { command: "powershell", args: ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command", line] };
}

/** Without arguments the agent shows its first run, which signs the user in. */
export function claudeLoginCommand(path: string, platform: NodeJS.Platform): SpawnForm {
  return platform === "win32" ? windowsShimSpawn(path, []) : { command: path, args: [] };
}
