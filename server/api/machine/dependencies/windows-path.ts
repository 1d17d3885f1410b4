import { runProcess } from "../../../lib/process/run-process.js";
import { windowsPowerShell } from "../../../lib/process/windows-powershell.js";

const READ_LIMIT_MS = 10_000;
const DIVIDER = "---";
const SCRIPT = [
  "[Console]::OutputEncoding = [System.Text.Encoding]::UTF8",
  "[Environment]::GetEnvironmentVariable('Path', 'Machine')",
  `'${DIVIDER}'`,
  "[Environment]::GetEnvironmentVariable('Path', 'User')",
].join("; ");

/**
 * Adds the folders of newly installed programs to this process's search path. Call this after an installation, because
 * the path otherwise stays as it was when the process started.
 */
export async function refreshWindowsPath(env: NodeJS.ProcessEnv = process.env): Promise<void> {
  const args = ["-NoProfile", "-NonInteractive", "-Command", SCRIPT];
  const { code, stdout } = await runProcess(windowsPowerShell(env), args, { env, timeoutMs: READ_LIMIT_MS });
  if (code === 0) env.PATH = mergeWindowsPath(env, stdout);
}

/** Returns the current search path, followed by the folders that only the registry has, without duplicates. */
export function mergeWindowsPath(env: NodeJS.ProcessEnv, registry: string): string {
  const variables = new Map(Object.entries(env).map(([name, value]) => [name.toUpperCase(), value]));
  const expand = (entry: string) =>
    entry.replace(/%([^%]+)%/g, (reference, name: string) => variables.get(name.toUpperCase()) ?? reference);
  const added = registry
    .split(/^---\r?$/m)
    .flatMap((half) => half.trim().split(";"))
    .map(expand);
  const entries = new Map<string, string>();
  for (const entry of [...(env.PATH ?? "").split(";"), ...added]) {
    const key = entry
      .trim()
      .replace(/[\\/]+$/, "")
      .toLowerCase();
    if (key && !entries.has(key)) entries.set(key, entry);
  }
  return [...entries.values()].join(";");
}
