import { existsSync, readFileSync } from "node:fs";
import { win32 } from "node:path";
import { type FindOptions, findAgentOnPath } from "./find-program.js";

/** What to pass to `spawn`. */
export interface SpawnForm {
  command: string;
  args: string[];
  /** Whether the arguments are already quoted for cmd.exe, and must not be quoted again. */
  windowsVerbatimArguments?: boolean;
}

const WRAPPER = /\.(?:cmd|bat)$/i;

/**
 * The line of an npm wrapper that starts the script. It has the program, the script's path from the wrapper's folder,
 * and the arguments.
 */
const SHIM_LINE =
  /^[ \t]*@?(?:endLocal & goto #_undefined_# 2>NUL \|\| title %COMSPEC% & )?("%_prog%"|"%~dp0\\node\.exe"|node)[ \t]+"(?:%dp0%|%~dp0)\\([^"%\r\n]+)"[ \t]+%\*[ \t]*\r?$/im;

/** Characters with a special meaning in cmd.exe. */
const CMD_SPECIAL = /[()[\]!^`<>&|;,*? "]/g;

/**
 * Returns how to start a program on Windows. Command scripts can't be started directly. If the script is an npm
 * wrapper, Node runs the script behind it. Anything else goes through cmd.exe with its arguments quoted.
 */
export function windowsShimSpawn(
  program: string,
  args: readonly string[],
  options: FindOptions = {},
): SpawnForm {
  if (!WRAPPER.test(program)) return { command: program, args: [...args] };
  const unwrapped = resolveCmdShim(program, options);
  if (unwrapped) return { command: unwrapped.command, args: [...unwrapped.args, ...args] };
  if (args.some((arg) => /[\r\n]/.test(arg))) {
    throw new Error(`Cannot pass a line break through cmd.exe to ${program}.`);
  }
  // Escape the arguments twice, because the wrapper passes them on in a second command line, which cmd.exe reads as
  // well.
  const words = args.map((arg) => escapeForCmd(cmdArgument(arg)));
  return cmdExeSpawn([escapeForCmd(program), ...words].join(" "));
}

/** Returns what an npm wrapper would start. Null if the file isn't such a wrapper, or if Node wasn't found. */
export function resolveCmdShim(wrapper: string, options: FindOptions = {}): SpawnForm | null {
  let text: string;
  try {
    text = readFileSync(wrapper, "utf8");
  } catch {
    return null;
  }
  const [, program, script] = SHIM_LINE.exec(text) ?? [];
  if (!program || !script) return null;
  if (program.toLowerCase() === '"%_prog%"' && !/\bset "_prog=node"/i.test(text)) return null;

  const folder = win32.dirname(wrapper);
  const beside = win32.join(folder, "node.exe");
  const exists = options.exists ?? existsSync;
  const runtime = exists(beside) ? beside : findAgentOnPath("node", { ...options, platform: "win32" });
  if (!runtime?.toLowerCase().endsWith(".exe")) return null;
  return { command: runtime, args: [win32.join(folder, script)] };
}

/** Quotes an argument so that both the C runtime and cmd.exe read it back unchanged. */
export function cmdArgument(text: string): string {
  const escaped = text.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, "$1$1");
  return escapeForCmd(`"${escaped}"`);
}

export function cmdExeSpawn(line: string): SpawnForm {
  // A percent sign can't be escaped. The empty part of the variable "cd" after it keeps cmd.exe from reading the name
  // of another variable.
  const literal = line.replaceAll("%", "%%cd:~,%");
  return {
    command: process.env.COMSPEC || "cmd.exe",
    args: ["/d", "/e:on", "/v:off", "/s", "/c", `"${literal}"`],
    windowsVerbatimArguments: true,
  };
}

function escapeForCmd(text: string): string {
  return text.replace(CMD_SPECIAL, "^$&");
}
