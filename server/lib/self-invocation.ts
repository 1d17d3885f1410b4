import { existsSync } from "node:fs";
import { once } from "./once.js";
import { isPackagedBuild, lastingPath, programFile } from "./program.js";

/**
 * The commands of this build's command line. The empty one starts the server. Code that writes a command into a file
 * for an agent checks it against this list, because it can't import the command line. The list lacks MCP servers that
 * have nothing to serve, otherwise every agent would start with a failed server.
 */
export const CLI_COMMANDS: readonly string[] = [
  "",
  "add",
  "remove",
  "list",
  "task",
  "claude",
  "status",
  "config",
  "hooks install",
  "hooks scope-check",
  "hooks ingest",
  "memory-capture",
  "blueprint propose",
  "sessions",
  "harness install",
  "doctor",
  "cursor-install",
  "worktrees",
  "docs-prewarm",
  "brain-load",
  "capabilities-seed",
  "chips-draft",
  "brand import",
  "backfill-sites",
  "sites list",
  "sites apply",
  "sites register",
  "sites link-wordpress",
  "keys",
  "quellan login",
  "quellan status",
  "quellan logout",
  "board-mcp",
  "studio-mcp",
  "marketing-tools-mcp",
  "read-document",
  "join",
  "migrate-to-cloud",
  "skerrow-sunset",
  "memory-sync-skerrow",
  "skerrow-migrate",
  "buglog-dedupe",
  "memory-mcp",
  "docs-mcp",
  "gmail-draft-mcp",
  "marrowby-card-mcp",
  "marrowby-mcp",
];

export function hasCliCommand(path: string): boolean {
  return CLI_COMMANDS.includes(path);
}

/** How the running process was started. */
export interface CliRuntime {
  execPath: string;
  /**
   * Whether the desktop app's executable runs this process. It only runs a script if an environment variable says so.
   */
  isDesktop: boolean;
  /** The built program. Null in a checkout without a build. */
  cliEntry: string | null;
  /** The script that this process runs. Null if there is none. */
  argv1: string | null;
}

/** How another process starts this program's command line. */
export interface CliInvocation {
  exec: string;
  /** The arguments before any command. */
  args: string[];
  env: Record<string, string>;
}

/**
 * How this process was started. We write this into command lines in the agent's settings, and later recognise these by
 * their text. So each file must always have the same path, however the program was started, and that path must stay
 * valid after an update.
 */
export const cliRuntimeInfo = once((): CliRuntime => {
  const entry = programFile();
  return {
    execPath: isPackagedBuild() ? lastingPath(process.execPath) : process.execPath,
    isDesktop: process.versions.electron !== undefined,
    cliEntry: existsSync(entry) ? lastingPath(entry) : null,
    argv1: process.argv[1] ? lastingPath(process.argv[1]) : null,
  };
});

export function cliInvocation(runtime: CliRuntime = cliRuntimeInfo()): CliInvocation {
  const script = runtime.cliEntry ?? runtime.argv1;
  if (script === null) return { exec: "plenara", args: [], env: {} };
  return {
    exec: runtime.execPath,
    args: [script],
    env: runtime.isDesktop ? { ELECTRON_RUN_AS_NODE: "1" } : {},
  };
}

export function shellQuote(word: string): string {
  return `'${word.replaceAll("'", "'\\''")}'`;
}

/** Returns one line for a POSIX shell. Every word is quoted, so none can end the command. */
export function cliShellCommand(invocation: CliInvocation, args: readonly string[]): string {
  const variables = Object.entries(invocation.env).map(([name, value]) => `${name}=${shellQuote(value)} `);
  const words = [invocation.exec, ...invocation.args, ...args].map(shellQuote);
  return variables.join("") + words.join(" ");
}

/** The agent's hook events that report to this program, with their matchers. */
export const AGENT_HOOK_EVENTS: readonly { event: string; matcher?: string }[] = [
  { event: "Stop" },
  { event: "SubagentStop" },
  { event: "PreToolUse", matcher: "*" },
  { event: "PostToolUse", matcher: "*" },
  { event: "UserPromptSubmit" },
  { event: "Notification", matcher: "permission_prompt" },
];

const EVENT = AGENT_HOOK_EVENTS.map(({ event }) => event).join("|");
const WORD = "'(?:[^']|'\\\\'')*'";
const OWN_HOOKS = [
  `'hooks' 'ingest' '--event' '(?:${EVENT})' '--source' ${WORD} '--task-id' ${WORD} # plenara`,
  `'memory-capture' '--slug' ${WORD} # plenara-memory-capture`,
  `'hooks' 'scope-check' '--slug' ${WORD} # plenara-scope-check`,
];
const OWN_HOOK = new RegExp(`^(?:${OWN_HOOKS.join("|")})$`);
/** Matches our own hooks with any program and script before them. */
const EARLIER_HOOK = new RegExp(
  `^(?:ELECTRON_RUN_AS_NODE='1' )?${WORD} (?:${WORD} )?(${OWN_HOOKS.join("|")})$`,
);

/**
 * Whether this program wrote a hook command in an agent's settings. It must match to the last character, because our
 * own hooks run without the user's approval.
 */
export function isAppHookCommand(command: string, invocation: CliInvocation = cliInvocation()): boolean {
  const prefix = `${cliShellCommand(invocation, [])} `;
  if (!command.startsWith(prefix)) return false;
  return OWN_HOOK.test(command.slice(prefix.length));
}

/**
 * Updates the paths in a hook command that this program wrote before Node or the program moved. Null for any other
 * command. The old paths prove nothing, so the command must be replaced and never run as it is.
 */
export function renewAppHook(command: string, invocation: CliInvocation = cliInvocation()): string | null {
  const hook = EARLIER_HOOK.exec(command)?.[1];
  return hook === undefined ? null : `${cliShellCommand(invocation, [])} ${hook}`;
}
