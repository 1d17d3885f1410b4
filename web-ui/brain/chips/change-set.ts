import { DEFAULT_CHIP_TOOLS } from "../../../common/cowork/chip-instructions.js";
import type { ChipFile } from "../../../common/cowork/chip-package.js";
import { lineChanges } from "../../shell/diff/line-changes.js";

export interface FileChange {
  path: string;
  kind: "added" | "removed" | "changed" | "unchanged";
  /** Each starts with "+ ", "- " or two spaces. */
  lines: readonly string[];
  added: number;
  removed: number;
}

/** Returns all lines of both texts. Removed lines come before the lines that replace them. */
export function diffLines(before: string, after: string): Pick<FileChange, "lines" | "added" | "removed"> {
  const a = before.split("\n");
  const b = after.split("\n");
  const lines: string[] = [];
  const counts = { added: 0, removed: 0 };
  let at = 0;
  const push = (mark: string, some: readonly string[]) => {
    for (const line of some) lines.push(`${mark} ${line}`);
  };
  for (const { fromA, toA, fromB, toB } of lineChanges(a, b)) {
    push(" ", a.slice(at, fromA));
    push("-", a.slice(fromA, toA));
    push("+", b.slice(fromB, toB));
    counts.removed += toA - fromA;
    counts.added += toB - fromB;
    at = toA;
  }
  push(" ", a.slice(at));
  return { lines, ...counts };
}

const LINES_AROUND = 3;

/** Returns the changed lines with some lines around them. "@@" stands for lines that are left out in between. */
export function changedStretches(lines: readonly string[]): string[] {
  const shown: string[] = [];
  let end = 0;
  lines.forEach((line, at) => {
    if (line.startsWith("  ")) return;
    const start = Math.max(at - LINES_AROUND, end);
    if (shown.length > 0 && start > end) shown.push("@@");
    end = Math.min(at + LINES_AROUND + 1, lines.length);
    shown.push(...lines.slice(start, end));
  });
  return shown;
}

/** Compares the files of a submitted version with those of the published one, by path. */
export function diffFileSets(published: readonly ChipFile[], submitted: readonly ChipFile[]): FileChange[] {
  const before = new Map(published.map(({ path, content }) => [path, content]));
  const after = new Map(submitted.map(({ path, content }) => [path, content]));
  return [...new Set([...before.keys(), ...after.keys()])].sort().map((path): FileChange => {
    const old = before.get(path);
    const now = after.get(path);
    if (old === now) return { path, kind: "unchanged", lines: [], added: 0, removed: 0 };
    if (old !== undefined && now !== undefined) return { path, kind: "changed", ...diffLines(old, now) };
    const isAdded = old === undefined;
    const lines = (now ?? old ?? "").split("\n").map((line) => `${isAdded ? "+" : "-"} ${line}`);
    return {
      path,
      kind: isAdded ? "added" : "removed",
      lines,
      added: isAdded ? lines.length : 0,
      removed: isAdded ? 0 : lines.length,
    };
  });
}

export interface ComparedName {
  name: string;
  change: "new" | "removed" | null;
}

interface WithTools {
  /** Null for the default tools. */
  tools?: readonly string[] | null | undefined;
}

/**
 * Lists the tools that a chip may use now, and those that it no longer may. Nothing is marked as new if the chip was
 * never published.
 */
export function compareTools(published: WithTools | null, { tools }: WithTools): ComparedName[] {
  const now = tools ?? DEFAULT_CHIP_TOOLS;
  const before = published ? (published.tools ?? DEFAULT_CHIP_TOOLS) : now;
  return [...new Set([...now, ...before])].map((name) => ({
    name,
    change: before.includes(name) ? (now.includes(name) ? null : "removed") : "new",
  }));
}
