import { readdirSync, statSync } from "node:fs";
import { join, relative, sep } from "node:path";

const FOLDERS = ["common", "server", "cli", "mcp", "desktop", "web-ui", "test", "bench", "scripts"];

/** Returns the source files below the root, with forward slashes. */
export function sourceFiles(root, ending = /\.(ts|tsx)$/) {
  return FOLDERS.flatMap((folder) => filesBelow(join(root, folder)))
    .map((path) => relative(root, path).split(sep).join("/"))
    .filter((path) => ending.test(path));
}

export function filesBelow(folder) {
  let entries;
  try {
    entries = readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    if (error.code === "ENOENT") return [];
    throw error;
  }
  return entries.flatMap((entry) => {
    const path = join(folder, entry.name);
    return entry.isDirectory() ? filesBelow(path) : [path];
  });
}

/** Returns a text that changes whenever a file below these paths is added, removed or written. */
export function stampOf(paths) {
  const files = paths.flatMap((path) => (isFolder(path) ? filesBelow(path) : [path]));
  return files
    .sort()
    .map((path) => {
      const stats = statSync(path, { throwIfNoEntry: false });
      return stats ? `${path} ${stats.mtimeMs} ${stats.size}` : `${path} missing`;
    })
    .join("\n");
}

function isFolder(path) {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
