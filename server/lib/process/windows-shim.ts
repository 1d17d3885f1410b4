import { existsSync, readFileSync } from "node:fs";
import { win32 } from "node:path";
import { type FindOptions, findAgentOnPath } from "./find-program.js";

/** What the process starter of the platform gets. */
export interface SpawnForm {
  command: string;
  args: string[];
  /** Set for a command line built for cmd.exe: the starter must not quote it again. */
  windowsVerbatimArguments?: boolean;
}

const WRAPPER = /\.(?:cmd|bat)$/i;

/** The line of an npm wrapper that starts the script: program, script below the wrapper's folder, arguments. */
const SHIM_LINE =
  /^[ \t]*@?(?:endLocal & goto #_undefined_# 2>NUL \|\| title %COMSPEC% & )?("%_prog%"|"%~dp0\\node\.exe"|node)[ \t]+"(?:%dp0%|%~dp0)\\([^"%\r\n]+)"[ \t]+%\*[ \t]*\r?$/im;

/** Characters that cmd.exe gives a meaning of its own. */
const CMD_SPECIAL = /[()[\]!^`<>&|;,*? "]/g;

/**
 * The command that starts a program on Windows. Command scripts can't be started directly: the script behind
 * an npm wrapper runs in Node itself, and anything else goes through cmd.exe with its words quoted.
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
  // The wrapper hands its arguments on in a line of its own, which cmd.exe reads a second time.
  const words = args.map((arg) => escapeForCmd(cmdArgument(arg)));
  return cmdExeSpawn([escapeForCmd(program), ...words].join(" "));
}

/** What an npm wrapper would start, or null when the file is something else. */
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

/** One argument as both the C runtime and cmd.exe read it back unchanged. */
export function cmdArgument(text: string): string {
  const escaped = text.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, "$1$1");
  return escapeForCmd(`"${escaped}"`);
}

export function cmdExeSpawn(line: string): SpawnForm {
  // A percent sign can't be escaped; an empty piece of the variable "cd" behind it keeps it from naming another.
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
