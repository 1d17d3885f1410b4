import { isObject } from "../../../common/json.js";
import { appendJsonLines, readJsonLines } from "../../store/json-lines.js";
import { getBrainScanPath } from "../../store/paths.js";

/** The agent's judgement of an entry in a project's brain, and what has happened to the entry since. */
export interface ScanLine {
  runId: string;
  /** The id of the entry. */
  id: string;
  title: string;
  /** Whether the entry belongs in the client's brain. */
  clientFact: boolean;
  reason: string;
  at: number;
  moved?: boolean;
  /** Whether the entry no longer exists. */
  stale?: boolean;
}

/** Returns the last line about each entry. */
export async function readScan(project: string): Promise<Map<string, ScanLine>> {
  const lines = new Map<string, ScanLine>();
  await readJsonLines(getBrainScanPath(project), ({ value }) => {
    if (isScanLine(value)) lines.set(value.id, value);
  });
  return lines;
}

export async function appendScan(project: string, lines: readonly ScanLine[]): Promise<void> {
  await appendJsonLines(getBrainScanPath(project), lines);
}

/** Returns the facts about the client that nobody has moved yet, the newest judgement first. */
export async function readSuggestions(project: string): Promise<ScanLine[]> {
  const lines = [...(await readScan(project)).values()];
  return lines
    .filter(({ clientFact, moved, stale }) => clientFact && !moved && !stale)
    .toSorted((a, b) => b.at - a.at);
}

function isScanLine(value: unknown): value is ScanLine {
  return isObject(value) && typeof value.id === "string" && typeof value.at === "number";
}
