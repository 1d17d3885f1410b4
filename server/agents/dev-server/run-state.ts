import { plainText } from "../terminal/escape-sequences.js";

export type RunStatus = "starting" | "installing" | "running" | "stopped" | "failed";

/** What people see of a project's dev server. One record for the whole life of a run, changed in place. */
export interface ProjectRunState {
  /** The project's slug. */
  projectId: string;
  branch: string;
  status: RunStatus;
  /** Where the server answers, once that is known. */
  url: string | null;
  command: string | null;
  /** The newest lines of output. */
  log: string[];
  error: string | null;
  /** Milliseconds since the epoch. */
  startedAt: number;
}

const MAX_LOG_LINES = 300;
/** A program that never ends its line must not fill the memory. */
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

/** Puts the pieces in which a program's output arrives together into whole lines of plain text. */
export class LineReader {
  private rest = "";

  /** The lines that this piece completes. */
  read(piece: string): string[] {
    const lines = (this.rest + piece).split(/[\r\n]+/);
    const last = lines.at(-1) ?? "";
    this.rest = last.length > MAX_LINE_CHARACTERS ? "" : last;
    if (this.rest === last) lines.pop();
    return lines.map(plainText);
  }

  /** What came after the last line end. */
  end(): string[] {
    const last = this.rest;
    this.rest = "";
    return [plainText(last)];
  }
}
