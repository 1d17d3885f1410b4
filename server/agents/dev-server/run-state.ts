import { plainText } from "../terminal/escape-sequences.js";

export type RunStatus = "starting" | "installing" | "running" | "stopped" | "failed";

/** What users see of a project's dev server. The same object is updated during the whole run. */
export interface ProjectRunState {
  /** The project's slug. */
  projectId: string;
  branch: string;
  status: RunStatus;
  /** The server's address; null until it's known. */
  url: string | null;
  command: string | null;
  /** The newest lines of output. */
  log: string[];
  error: string | null;
  /** Milliseconds since the epoch. */
  startedAt: number;
}

const MAX_LOG_LINES = 300;
/** Limits the memory for a program that never ends its line. */
const MAX_LINE_CHARACTERS = 16_000;

export function newRunState(projectId: string, branch: string): ProjectRunState {
  return {
    projectId,
    branch,
    status: "starting",
    url: null,
    command: null,
    log: [],
    error: null,
    startedAt: Date.now(),
  };
}

export function appendToLog(log: string[], lines: readonly string[]): void {
  log.push(...lines.filter((line) => line.trim() !== ""));
  log.splice(0, log.length - MAX_LOG_LINES);
}

/** Joins the pieces of a program's output to whole lines of plain text. */
export class LineReader {
  private rest = "";

  /** Returns the lines that this piece completes. */
  read(piece: string): string[] {
    const lines = (this.rest + piece).split(/[\r\n]+/);
    const last = lines.at(-1) ?? "";
    this.rest = last.length > MAX_LINE_CHARACTERS ? "" : last;
    if (this.rest === last) lines.pop();
    return lines.map(plainText);
  }

  /** Returns the text after the last line break. */
  end(): string[] {
    const last = this.rest;
    this.rest = "";
    return [plainText(last)];
  }
}
