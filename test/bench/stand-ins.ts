import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, resolve } from "node:path";
import { commandOf, signalQuietly } from "./processes.js";

const STAND_INS = resolve(import.meta.dirname, "../stand-ins");

/** These agents are replaced in every sandbox, whatever a test asks for. */
export const agentStandIns = ["claude", "cursor-agent"] as const;

const harmless = [
  "gh",
  "glab",
  "pgrep",
  "pkill",
  "security",
  "secret-tool",
  "xdg-open",
  "open",
  "firefox",
  "google-chrome",
  "docker",
  "doppler",
  "ssh",
  "brew",
  "xclip",
  "wl-paste",
  "systemd-inhibit",
] as const;

export type StandIn = (typeof harmless)[number] | "npm" | "npx";

/** `npm` and `npx` are only replaced on request, because tests that build something need the real ones. */
export const standInsByDefault: readonly StandIn[] = harmless;

/** A call of a tool. */
export interface ToolCall {
  tool: string;
  args: string[];
  cwd: string;
  /** Only the names, so that no secret gets into a log. */
  env: string[];
  /** Standard input, if the answer reads it. */
  input?: string;
  pid: number;
}

/** What a tool returns for calls that start with `args`. */
export interface ToolAnswer {
  tool: StandIn;
  /** The first words of the call. Without them, the answer applies to every call. */
  args?: readonly string[];
  /** Words that the call must contain, at any position. */
  words?: readonly string[];
  stdout?: string;
  stderr?: string;
  exit?: number;
  delayMs?: number;
  /** Never ends by itself, like a browser that stays open. It may write its output first. */
  hang?: boolean;
  /** First reads standard input to its end, and logs it. */
  readInput?: boolean;
  /** Only applies to this many calls. After that, earlier answers apply again. */
  times?: number;
}

type SandboxRoot = { root: string };

/** Sets what tools return. The latest answer that fits a call applies. */
export function answerTool(sandbox: SandboxRoot, ...answers: ToolAnswer[]): void {
  const path = join(sandbox.root, "answers.json");
  const before: unknown = existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : [];
  const known = Array.isArray(before) ? before : [];
  const numbered = answers.map((answer, index) => ({ id: known.length + index, ...answer }));
  writeFileSync(`${path}.new`, JSON.stringify([...known, ...numbered]));
  renameSync(`${path}.new`, path);
}

/** Returns the calls so far, the oldest first. Without `tool`, those of all tools. */
export function toolCalls(sandbox: SandboxRoot, tool?: StandIn): ToolCall[] {
  const path = join(sandbox.root, "calls.jsonl");
  if (!existsSync(path)) return [];
  const lines = readFileSync(path, "utf8").split("\n").filter(Boolean);
  const calls = lines.map((line): ToolCall => JSON.parse(line));
  return tool ? calls.filter((call) => call.tool === tool) : calls;
}

/** Makes `git clone git@<host>:<path>` and similar commands find this repository, through the stand-in for `ssh`. */
export function serveOverSsh(sandbox: SandboxRoot, host: string, path: string, repo: string): void {
  const served = join(sandbox.root, "hosts", host, path);
  mkdirSync(dirname(served), { recursive: true });
  symlinkSync(repo, served);
}

/** Ends the containers that the `docker` stand-in still runs. */
export function endContainers(root: string): void {
  const path = join(root, "docker.json");
  if (!existsSync(path)) return;
  const state: { containers: { pid?: number; running?: boolean }[] } = JSON.parse(readFileSync(path, "utf8"));
  for (const { pid, running } of state.containers) {
    if (running && pid && commandOf(pid).includes(STAND_INS)) signalQuietly(pid, "SIGKILL");
  }
}

/** Installs the stand-ins into the sandbox's own folder, so that a test can remove some of them. */
export function installStandIns(root: string, binDir: string, tools: readonly StandIn[]): void {
  for (const agent of agentStandIns) symlinkSync(join(STAND_INS, "bin", agent), join(binDir, agent));
  for (const tool of tools) {
    // Full paths, because some tests run these tools with a search path without `node`.
    const words = [process.execPath, join(STAND_INS, "tool.mjs"), root, tool].map((word) => `'${word}'`);
    writeFileSync(join(binDir, tool), `#!/bin/sh\nexec ${words.join(" ")} "$@"\n`, { mode: 0o755 });
  }
  appendFileSync(join(root, "calls.jsonl"), "");
}
