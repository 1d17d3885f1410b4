import { win32 } from "node:path";

/** The one that comes with Windows, by its full path: a folder's own program of that name must not run in its place. */
export function windowsPowerShell(env: NodeJS.ProcessEnv = process.env): string {
  const windows = env.SystemRoot || env.SYSTEMROOT || "C:\\Windows";
  return win32.join(windows, "System32", "WindowsPowerShell", "v1.0", "powershell.exe");
}
