import { isObject } from "../../../common/json.js";
import { appendJsonLines, readJsonLines } from "../../store/json-lines.js";
import { getBrainScanPath } from "../../store/paths.js";

/** What the agent thinks of one entry of a project's brain, and what became of that. */
export interface ScanLine {
  runId: string;
  /** Of the entry. */
  id: string;
  title: string;
  /** It belongs into the client's own brain. */
  clientFact: boolean;
  reason: string;
  at: number;
  moved?: boolean;
  /** The entry is gone. */
  stale?: boolean;
}

/** The last line about each entry. */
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

/** Client facts that nobody has moved yet, the newest judgement first. */
export async function readSuggestions(project: string): Promise<ScanLine[]> {
  const lines = [...(await readScan(project)).values()];
  return lines
    .filter(({ clientFact, moved, stale }) => clientFact && !moved && !stale)
    .toSorted((a, b) => b.at - a.at);
}

function isScanLine(value: unknown): value is ScanLine {
  return isObject(value) && typeof value.id === "string" && typeof value.at === "number";
}
