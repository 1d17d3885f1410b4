import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isClientSlug } from "../../../common/designs/slugs.js";
import { entryExists } from "../../lib/file-there.js";
import { isLeftOut } from "./design-files.js";

const MAX_LEVELS = 6;
/** The folders into which build tools write a website. */
const BUILD_FOLDERS = ["dist", "build", "out", "output"];

export interface DesignIndex {
  /** The folder with the design's index page. If no folder has one, the workspace itself. */
  dir: string;
  strategy:
    | "client-folder"
    | "root-index"
    | "no-index-fallback"
    | "single-nested"
    | "multiple-nested-shallowest";
  /** The index pages that were found in subfolders, best first. */
  candidates?: string[];
}

/**
 * Finds the design's folder in a workspace, because agents put a website's files at the top, in a separate folder or in
 * `dist`.
 */
export async function resolveDesignIndex(folder: string, slug?: string | null): Promise<DesignIndex> {
  if (slug && isClientSlug(slug)) {
    for (const dir of [join(folder, "output", slug), join(folder, slug)]) {
      if (await entryExists(join(dir, "index.html"))) return { dir, strategy: "client-folder" };
    }
  }
  if (await entryExists(join(folder, "index.html"))) {
    // The top of a repository is never published. Its index page may only be the source of a built one.
    const built = (await entryExists(join(folder, ".git"))) ? await findBuiltIndex(folder) : undefined;
    if (!built) return { dir: folder, strategy: "root-index" };
    return { dir: join(folder, dirname(built)), strategy: "single-nested", candidates: [built] };
  }
  const candidates = (await findIndexes(folder, "", 0)).sort(nearestFirst);
  const [nearest] = candidates;
  if (nearest === undefined) return { dir: folder, strategy: "no-index-fallback" };
  const strategy = candidates.length > 1 ? "multiple-nested-shallowest" : "single-nested";
  return { dir: join(folder, dirname(nearest)), strategy, candidates };
}

async function findBuiltIndex(folder: string): Promise<string | undefined> {
  for (const name of BUILD_FOLDERS) {
    const index = `${name}/index.html`;
    if (await entryExists(join(folder, index))) return index;
  }
}

async function findIndexes(root: string, below: string, level: number): Promise<string[]> {
  const entries = await readdir(join(root, below), { withFileTypes: true }).catch(() => []);
  const found: string[] = [];
  for (const entry of entries) {
    const path = below ? `${below}/${entry.name}` : entry.name;
    if (isLeftOut(entry)) continue;
    if (entry.isFile() && entry.name.toLowerCase() === "index.html") found.push(path);
    else if (entry.isDirectory() && level < MAX_LEVELS)
      found.push(...(await findIndexes(root, path, level + 1)));
  }
  return found;
}

function nearestFirst(a: string, b: string): number {
  const [left, right] = [a.split("/"), b.split("/")];
  if (left.length !== right.length) return left.length - right.length;
  for (const [index, part] of left.entries()) {
    const order = part.localeCompare(right[index] ?? "");
    if (order !== 0) return order;
  }
  return 0;
}
