import { findAgentOnPath } from "./find-program.js";
import { runProcess } from "./run-process.js";

/** The start of a command line that runs Python 3. */
export interface PythonCommand {
  command: string;
  args: string[];
}

interface PythonOptions {
  platform?: NodeJS.Platform;
  /** Whether a program is on the search path. */
  which?: (name: string) => Promise<boolean>;
  /** Returns the version that a command prints, to standard output or to standard error. */
  versionOf?: (command: string, args: readonly string[]) => Promise<string>;
}

const VERSION_LIMIT_MS = 5_000;

/**
 * The commands to try on Windows. The version of each is checked, because "python" may be an old version, or a
 * placeholder that opens the store.
 */
const WINDOWS_COMMANDS: readonly PythonCommand[] = [
  { command: "py", args: ["-3"] },
  { command: "python", args: [] },
  { command: "python3", args: [] },
];

/** The Python command of each platform. Only keeps successes, because the user may install Python while we run. */
const found = new Map<NodeJS.Platform, PythonCommand>();

export async function resolvePython(options: PythonOptions = {}): Promise<PythonCommand | null> {
  const { platform = process.platform } = options;
  const known = found.get(platform);
  if (known) return known;
  const python = await (platform === "win32" ? findOnWindows(options) : findElsewhere(options));
  if (python) found.set(platform, python);
  return python;
}

async function findElsewhere({ which = isOnPath }: PythonOptions): Promise<PythonCommand | null> {
  return (await which("python3")) ? { command: "python3", args: [] } : null;
}

async function findOnWindows({ versionOf = askVersion }: PythonOptions): Promise<PythonCommand | null> {
  for (const python of WINDOWS_COMMANDS) {
    const version = await versionOf(python.command, [...python.args, "--version"]);
    if (version.startsWith("Python 3.")) return python;
  }
  return null;
}

async function isOnPath(name: string): Promise<boolean> {
  return findAgentOnPath(name) !== null;
}

async function askVersion(command: string, args: readonly string[]): Promise<string> {
  const { stdout, stderr } = await runProcess(command, args, { timeoutMs: VERSION_LIMIT_MS });
  return `${stdout}${stderr}`.trim();
}
