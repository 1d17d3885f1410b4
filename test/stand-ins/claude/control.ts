import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

export type AgentProgram = "claude" | "cursor-agent";

/** One row of the answers that print mode chooses from. The first row that fits holds. */
export interface PrintAnswer {
  /** Text that the prompt contains, in any letter case. A row without it fits every prompt. */
  match?: string;
  /** The same for the text of `--append-system-prompt`. */
  system?: string;
  /** The answer; anything but text is given as JSON. */
  answer?: unknown;
  /** The run fails with this text: `is_error` is true, and the exit code 1 unless another is given. */
  fail?: string;
  delayMs?: number;
  exitCode?: number;
  stderr?: string;
  /** Replaces all of the standard output, envelope included. */
  stdout?: string;
  /** Order lines carried out before the answer. */
  orders?: string[];
  usage?: Record<string, number>;
  /** A child that outlives the agent holds its pipes open for so long. */
  childMs?: number;
}

/** What a test can tell the stand-in agent. Everything may change while it runs. */
export interface AgentSettings {
  version?: string;
  signedIn?: boolean;
  /** Until the input box shows. Keys typed before are lost. */
  startDelayMs?: number;
  /** The same when an earlier conversation is loaded. */
  resumeDelayMs?: number;
  /** It writes this and ends, before anything of it shows. */
  refuseStart?: string;
  /** A resumed conversation goes on in a new file under a new id, with all that was said before. */
  newIdAtResume?: boolean;
  /** "unless-accepted" asks only in folders that `~/.claude.json` does not mark as trusted. */
  showTrustDialog?: boolean | "unless-accepted";
  /** The second answer of the trust dialog, "No, exit" by default. */
  trustRefusal?: "No, exit" | "No, continue without these permissions";
  showBypassDialog?: boolean;
  /** Stands in faint letters in an empty input box. */
  suggestion?: string;
  /** What stands before the text in the input box. */
  arrow?: string;
  /** Longer pastes show as a placeholder. */
  pasteCharacters?: number;
  /** Pastes with as many line breaks show as a placeholder. */
  pasteLines?: number;
  /** Answer to a prompt that orders none. */
  reply?: string;
  /** How long the agent works on a prompt without orders. */
  replyDelayMs?: number;
  /** What is sent while it works becomes part of that turn, and stands nowhere in its conversation. */
  takesTextsIn?: boolean;
  model?: string;
  ignoreHangUp?: boolean;
  ignoreTerminate?: boolean;
  ignoreCtrlC?: boolean;
  printAnswers?: PrintAnswer[];
  /** Print mode ends without reading its input. */
  leaveInputUnread?: boolean;
  /** MCP servers that `mcp list` and `mcp get` know besides those of `~/.claude.json`. */
  mcpServers?: Record<string, { command: string; args?: string[] }>;
  mcpDelayMs?: number;
  mcpFails?: boolean;
}

/** One line of the agent's log. The README lists the events and their facts. */
export interface AgentLogEntry {
  at: string;
  pid: number;
  event: string;
  [fact: string]: unknown;
}

/** Changes some of the settings and keeps the others. */
export function steerAgent(
  standInDir: string,
  settings: AgentSettings,
  program: AgentProgram = "claude",
): void {
  const file = join(standInDir, `${program}.json`);
  const before: AgentSettings = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
  // Renamed into place, since a running agent may read it at any moment.
  writeFileSync(`${file}.new`, JSON.stringify({ ...before, ...settings }, null, 2));
  renameSync(`${file}.new`, file);
}

/** Everything that agents noted so far, oldest first. */
export function agentLog(standInDir: string, program: AgentProgram = "claude"): AgentLogEntry[] {
  const file = join(standInDir, `${program}.log.jsonl`);
  if (!existsSync(file)) return [];
  const lines = readFileSync(file, "utf8").split("\n").slice(0, -1);
  return lines.map((line): AgentLogEntry => JSON.parse(line));
}

/** Waits until an agent notes an event that fits, and gives it. */
export async function agentEvent(
  standInDir: string,
  event: string,
  fits: (entry: AgentLogEntry) => boolean = () => true,
  { timeoutMs = 60_000, program = "claude" }: { timeoutMs?: number; program?: AgentProgram } = {},
): Promise<AgentLogEntry> {
  const end = Date.now() + timeoutMs;
  for (;;) {
    const found = agentLog(standInDir, program).find((entry) => entry.event === event && fits(entry));
    if (found) return found;
    if (Date.now() > end) throw new Error(`No agent noted "${event}" within ${timeoutMs} ms.`);
    await sleep(20);
  }
}

/** All bytes that agents received from their terminals, also those that were lost. */
export function bytesReceived(standInDir: string, pid?: number): Buffer {
  const entries = agentLog(standInDir).filter(
    (entry) => entry.event === "bytes" && (pid ?? entry.pid) === entry.pid,
  );
  return Buffer.concat(entries.map((entry) => Buffer.from(String(entry.data), "base64")));
}

/** Lets an agent go on that waits with the order "until: <mark>". */
export function releaseAgent(standInDir: string, mark: string): void {
  writeFileSync(join(standInDir, mark), "");
}
