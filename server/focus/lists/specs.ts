/*
 * Picks the documents for agents from the list of all files, sorts them into groups by path, and
 * reads the start of each for a title. The paths come from a list that is cached for a short time,
 * so a document may have disappeared by the time it is read.
 */
import { open } from "node:fs/promises";
import { join, posix } from "node:path";
import { comparePaths } from "../../../common/focus/compare-paths.js";
import { resolveInWorkspace } from "../files/workspace-path.js";
import { listAllFiles } from "./all-files.js";
import { parseHeading } from "./markdown-heading.js";

/**
 * The order here is also the order of the groups in the list.
 */
const GROUPS = ["instructions", "specs", "plans", "design", "memory"] as const;
export type SpecGroup = (typeof GROUPS)[number];

export interface SpecDoc {
  group: SpecGroup;
  path: string;
  title: string;
  updatedAt: string;
}

const MAX_DOCS = 200;
/**
 * A heading that starts after these bytes isn't found, and the file name becomes the title.
 */
const HEAD_BYTES = 4_096;

/** Which paths belong to which group. The first match counts. */
const RULES: [SpecGroup, RegExp][] = [
  ["instructions", /(?:^|\/)(?:CLAUDE|AGENTS)\.md$/],
  ["design", /(?:^|\/)SYSTEM-DESIGN(?:-[^/]*)?\.md$|^\.voxbury\/blueprints\//],
  ["memory", /^\.skerrow\//],
  ["plans", /^docs\/(?:superpowers\/)?plans\//],
  ["specs", /(?:^|\/)SPEC\.md$|^(?:docs\/(?:superpowers\/)?)?specs\//],
];

export function specGroup(path: string): SpecGroup | null {
  // The rules expect "/" between folders, so backslashes are replaced first.
  const name = path.replaceAll("\\", "/");
  if (!name.endsWith(".md") || /(?:^|\/)node_modules\//.test(name)) return null;
  return RULES.find(([, rule]) => rule.test(name))?.[0] ?? null;
}

/** Lists the folder's documents for agents, such as instructions, plans and specs. */
export async function listSpecs(folder: string): Promise<SpecDoc[]> {
  const { realRoot } = await resolveInWorkspace(folder, "");
  const { paths } = await listAllFiles(realRoot);
  const wanted = paths.flatMap((path) => {
    const group = specGroup(path);
    return group ? [{ path, group }] : [];
  });
  // The limit applies before sorting, so it keeps the first 200 in the order of the file list. A
  // document that can't be read becomes null and is left out below.
  const docs = await Promise.all(
    wanted.slice(0, MAX_DOCS).map(async ({ path, group }) => {
      const head = await headOf(join(realRoot, path)).catch(() => null);
      return head && { group, path, title: markdownTitle(head.text, path), updatedAt: head.updatedAt };
    }),
  );
  // Sorts by group, then newest first, then by path. ISO times in UTC can be compared as text.
  return docs
    .filter((doc) => doc !== null)
    .sort(
      (a, b) =>
        GROUPS.indexOf(a.group) - GROUPS.indexOf(b.group) ||
        Number(a.updatedAt < b.updatedAt) - Number(a.updatedAt > b.updatedAt) ||
        comparePaths(a.path, b.path),
    );
}

async function headOf(path: string): Promise<{ text: string; updatedAt: string }> {
  const file = await open(path, "r");
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    const { mtime } = await file.stat();
    // Decodes only the bytes that were read. The rest of the buffer is zeros if the file is
    // shorter.
    return { text: buffer.toString("utf8", 0, bytesRead), updatedAt: mtime.toISOString() };
  } finally {
    await file.close();
  }
}

export function markdownTitle(head: string, path: string): string {
  const heading = head
    .split("\n")
    .map(parseHeading)
    .find((found) => found !== null);
  // Uses "||" so that a heading without text, such as "## #", also falls back to the file name.
  // For specs/a.md that is "a".
  return heading?.text || posix.basename(path, ".md");
}
