import { ENDPOINTS } from "../../lib/endpoints.js";

/** Returns the shell command (PowerShell on Windows) that downloads and runs the vendor's installer of the agent. */
export function claudeInstallLine(platform: NodeJS.Platform): string {
  const isWindows = platform === "win32";
  const builtIn = isWindows ? ENDPOINTS.claudeWindowsInstaller : ENDPOINTS.claudeInstaller;
  const url = process.env.PLENARA_CLAUDE_INSTALL_URL || builtIn;
  return isWindows ? `irm ${url} | iex` : `curl -fsSL ${url} | bash`;
}
