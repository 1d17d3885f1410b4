import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { entryExists } from "../../lib/file-there.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { DESIGN_DOC_FOLDERS, isSyncedBrainPath } from "./synced-paths.js";

const CLAUDE_FILE_LEVELS = 6;
const FOLDERS_OF_OTHERS = new Set(["node_modules", ".git", "dist", "build", ".next", "vendor", ".plenara"]);
const OTHER_WORKTREES = ".claude/worktrees";

/** Returns the files of a workspace that are synced in addition to `CORE_BRAIN_FILES`. */
export async function discoverExtraBrainFiles(
  workspace: string,
  extraPaths: readonly string[],
): Promise<string[]> {
  const found = await Promise.all([
    discoverSkerrowFiles(workspace, extraPaths),
    discoverNestedClaudeFiles(workspace),
    discoverDesignDocs(workspace),
  ]);
  return [...new Set(found.flat())].filter((path) => isSyncedBrainPath(path, extraPaths));
}

/** Returns the files in the project's list of additional files (`syncExtra`), if they exist. */
async function discoverSkerrowFiles(workspace: string, extraPaths: readonly string[]): Promise<string[]> {
  const paths = extraPaths.map((path) => path.replaceAll("\\", "/"));
  const areThere = await Promise.all(paths.map((path) => entryExists(join(workspace, path))));
  return paths.filter((_, index) => areThere[index]);
}

async function discoverNestedClaudeFiles(workspace: string): Promise<string[]> {
  const found = await findFiles(workspace, "", {
    levels: CLAUDE_FILE_LEVELS,
    takes: (name) => name === "CLAUDE.md",
    enters: (name, path) => !FOLDERS_OF_OTHERS.has(name) && path !== OTHER_WORKTREES,
  });
  return found.filter((path) => path !== "CLAUDE.md");
}

async function discoverDesignDocs(workspace: string): Promise<string[]> {
  const found = await Promise.all(
    DESIGN_DOC_FOLDERS.map((folder) =>
      findFiles(workspace, folder, { takes: (name) => name.endsWith(".md"), enters: () => true }),
    ),
  );
  return found.flat();
}

interface Search {
  /** How many folders deep to search. */
  levels?: number;
  takes(name: string): boolean;
  enters(name: string, path: string): boolean;
}

/** Searches level by level and several folders in parallel, because a large repository has thousands. */
async function findFiles(
  root: string,
  start: string,
  { levels = Number.POSITIVE_INFINITY, takes, enters }: Search,
): Promise<string[]> {
  const found: string[] = [];
  let folders = [start];
  for (let level = 0; level <= levels && folders.length > 0; level++) {
    const next: string[] = [];
    await mapInParallel(folders, FILES_AT_ONCE, async (folder) => {
      for (const entry of await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])) {
        const path = folder + entry.name;
        if (!entry.isDirectory()) {
          if (takes(entry.name)) found.push(path);
        } else if (enters(entry.name, path)) next.push(`${path}/`);
      }
    });
    folders = next;
  }
  return found;
}
