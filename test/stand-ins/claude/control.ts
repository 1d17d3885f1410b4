import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

export type AgentProgram = "claude" | "cursor-agent";

/** An answer in print mode. The first one that fits the prompt is used. */
export interface PrintAnswer {
  /** Text that the prompt must contain, in upper or lower case. Without it, the answer fits every prompt. */
  match?: string;
  /** Like `match`, but for the text of `--append-system-prompt`. */
  system?: string;
  /** The answer. Anything other than text is returned as JSON. */
  answer?: unknown;
  /** Makes the run fail with this text. `is_error` is true then, and the exit code is 1 unless `exitCode` is set. */
  fail?: string;
  delayMs?: number;
  exitCode?: number;
  stderr?: string;
  /** Replaces the whole standard output, including the JSON around the answer. */
  stdout?: string;
  /** Orders to carry out before the answer. */
  orders?: string[];
  usage?: Record<string, number>;
  /** A child process that outlives the agent keeps the agent's pipes open for this long. */
  childMs?: number;
}

/** The settings of the stand-in agent. Tests may change all of them while it runs. */
export interface AgentSettings {
  version?: string;
  signedIn?: boolean;
  /** How long the input box takes to appear. Keys that are typed earlier are lost. */
  startDelayMs?: number;
  /** Replaces `startDelayMs` if the agent resumes an earlier conversation. */
  resumeDelayMs?: number;
  /** Writes this text and ends, before it shows anything else. */
  refuseStart?: string;
  /** A resumed conversation continues in a new file with a new id, which contains everything that was said before. */
  newIdAtResume?: boolean;
  /** "unless-accepted" asks only in folders that `~/.claude.json` does not mark as trusted. */
  showTrustDialog?: boolean | "unless-accepted";
  /** The second option in the trust dialog. Defaults to "No, exit". */
  trustRefusal?: "No, exit" | "No, continue without these permissions";
  showBypassDialog?: boolean;
  /** Shown in faint letters in an empty input box. */
  suggestion?: string;
  /** The character before the text in the input box. */
  arrow?: string;
  /** A paste with more characters is shown as a placeholder. */
  pasteCharacters?: number;
  /** A paste with at least this many line breaks is shown as a placeholder. */
  pasteLines?: number;
  /** The answer to a prompt without orders. */
  reply?: string;
  /** How long the agent works on a prompt without orders. */
  replyDelayMs?: number;
  /** Texts that are sent while the agent works become part of that turn, and don't appear in the conversation. */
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
  // Replaces the file in one step, because a running agent may read it at any moment.
  writeFileSync(`${file}.new`, JSON.stringify({ ...before, ...settings }, null, 2));
  renameSync(`${file}.new`, file);
}

/** Returns everything that agents have logged so far, the oldest first. */
export function agentLog(standInDir: string, program: AgentProgram = "claude"): AgentLogEntry[] {
  const file = join(standInDir, `${program}.log.jsonl`);
  if (!existsSync(file)) return [];
  const lines = readFileSync(file, "utf8").split("\n").slice(0, -1);
  return lines.map((line): AgentLogEntry => JSON.parse(line));
}

/** Waits until an agent logs an event that fits, and returns it. */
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

/** Returns all bytes that agents received from their terminals, including those that were lost. */
export function bytesReceived(standInDir: string, pid?: number): Buffer {
  const entries = agentLog(standInDir).filter(
    (entry) => entry.event === "bytes" && (pid ?? entry.pid) === entry.pid,
  );
  return Buffer.concat(entries.map((entry) => Buffer.from(String(entry.data), "base64")));
}

/** Lets an agent continue that waits because of the order "until: <mark>". */
export function releaseAgent(standInDir: string, mark: string): void {
  writeFileSync(join(standInDir, mark), "");
}
