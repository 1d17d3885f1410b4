import { win32 } from "node:path";

/**
 * The PowerShell that comes with Windows. Uses its full path, so that a program with the same name in some folder can't
 * run instead.
 */
export function windowsPowerShell(env: NodeJS.ProcessEnv = process.env): string {
  const windows = env.SystemRoot || env.SYSTEMROOT || "C:\\Windows";
  return win32.join(windows, "System32", "WindowsPowerShell", "v1.0", "powershell.exe");
}
