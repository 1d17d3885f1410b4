import { join } from "node:path";
import { readPinnedStart } from "../../lib/pinned-file.js";

/** A line of the checklist that an agent writes for the user. */
export interface ChipStatusItem {
  content: string;
  status: "completed" | "in_progress" | "pending";
}

const FILE = ".chip-status.md";
const MAX_BYTES = 65_536;
const LINE = /^\s*- \[([xX~ ])\]\s+(.*?)\s*$/;

/** Reads the checklist in a session's folder. Null if there is none. */
export async function readChipStatus(folder: string): Promise<ChipStatusItem[] | null> {
  const bytes = await readPinnedStart(join(folder, FILE), MAX_BYTES + 1).catch(() => null);
  if (!bytes) return null;
  const lines = bytes.toString("utf8", 0, MAX_BYTES).split("\n");
  // If only the beginning of the file was read, drop the last line, because it may be incomplete.
  if (bytes.length > MAX_BYTES) lines.pop();
  const items = lines.flatMap((line): ChipStatusItem[] => {
    const [, mark = "", content = ""] = LINE.exec(line) ?? [];
    if (!mark) return [];
    const status = mark === "~" ? "in_progress" : mark === " " ? "pending" : "completed";
    return [{ content, status }];
  });
  return items.length > 0 ? items : null;
}
