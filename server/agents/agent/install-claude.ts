import { ENDPOINTS } from "../../lib/endpoints.js";

/** Downloads the vendor's installer of the agent and runs it: a line for the user's shell, on Windows for PowerShell. */
export function claudeInstallLine(platform: NodeJS.Platform): string {
  const isWindows = platform === "win32";
  const builtIn = isWindows ? ENDPOINTS.claudeWindowsInstaller : ENDPOINTS.claudeInstaller;
  const url = process.env.PLENARA_CLAUDE_INSTALL_URL || builtIn;
  return isWindows ? `irm ${url} | iex` : `curl -fsSL ${url} | bash`;
}
