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

/** Agents are replaced in every place, whatever a test asks for. */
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

/** `npm` and `npx` only on request: a test that builds something needs the real ones. */
export const standInsByDefault: readonly StandIn[] = harmless;

/** One call that a tool got. */
export interface ToolCall {
  tool: string;
  args: string[];
  cwd: string;
  /** The names alone, so that no secret lands in a log. */
  env: string[];
  /** Standard input, for answers that read it. */
  input?: string;
  pid: number;
}

/** What a tool says to the calls that begin with `args`. */
export interface ToolAnswer {
  tool: StandIn;
  /** The first words of the call; none fits every call. */
  args?: readonly string[];
  /** Words that stand anywhere in the call. */
  words?: readonly string[];
  stdout?: string;
  stderr?: string;
  exit?: number;
  delayMs?: number;
  /** Never ends by itself: silent, or after its output, as a browser that stays open. */
  hang?: boolean;
  /** Reads the standard input to its end first, and logs it. */
  readInput?: boolean;
  /** Answers this many calls, then the answers before it hold again. */
  times?: number;
}

type PlaceRoot = { root: string };

/** The newest fitting answer holds. */
export function answerTool(place: PlaceRoot, ...answers: ToolAnswer[]): void {
  const path = join(place.root, "answers.json");
  const before: unknown = existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : [];
  const known = Array.isArray(before) ? before : [];
  const numbered = answers.map((answer, index) => ({ id: known.length + index, ...answer }));
  writeFileSync(`${path}.new`, JSON.stringify([...known, ...numbered]));
  renameSync(`${path}.new`, path);
}

/** The calls so far, oldest first; of one tool or of all. */
export function toolCalls(place: PlaceRoot, tool?: StandIn): ToolCall[] {
  const path = join(place.root, "calls.jsonl");
  if (!existsSync(path)) return [];
  const lines = readFileSync(path, "utf8").split("\n").filter(Boolean);
  const calls = lines.map((line): ToolCall => JSON.parse(line));
  return tool ? calls.filter((call) => call.tool === tool) : calls;
}

/** What `git clone git@<host>:<path>` and the like find, by the stand-in for `ssh`. */
export function serveOverSsh(place: PlaceRoot, host: string, path: string, repo: string): void {
  const served = join(place.root, "hosts", host, path);
  mkdirSync(dirname(served), { recursive: true });
  symlinkSync(repo, served);
}

/** The containers of the `docker` stand-in that still run. */
export function endContainers(root: string): void {
  const path = join(root, "docker.json");
  if (!existsSync(path)) return;
  const state: { containers: { pid?: number; running?: boolean }[] } = JSON.parse(readFileSync(path, "utf8"));
  for (const { pid, running } of state.containers) {
    if (running && pid && commandOf(pid).includes(STAND_INS)) signalQuietly(pid, "SIGKILL");
  }
}

/** Puts the stand-ins into a place's own folder, so that a test can also take single ones away. */
export function installStandIns(root: string, binDir: string, tools: readonly StandIn[]): void {
  for (const agent of agentStandIns) symlinkSync(join(STAND_INS, "bin", agent), join(binDir, agent));
  for (const tool of tools) {
    // Full paths, since tests run these with a search path that lacks `node`.
    const words = [process.execPath, join(STAND_INS, "tool.mjs"), root, tool].map((word) => `'${word}'`);
    writeFileSync(join(binDir, tool), `#!/bin/sh\nexec ${words.join(" ")} "$@"\n`, { mode: 0o755 });
  }
  appendFileSync(join(root, "calls.jsonl"), "");
}
