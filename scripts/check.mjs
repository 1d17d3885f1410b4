/*
 * Runs formatter, type checker, import check and the search for unused code in turn, for a caller
 * or as a command. A failed check only adds its name to the list, so the later ones still run.
 */
import { realpathSync } from "node:fs";
import { findWrongImports } from "./check-imports.mjs";
import { findUnused } from "./check-unused.mjs";
import { ROOT, runTool } from "./run.mjs";

/** Runs all checks and reports every finding. Returns the names of the checks that failed. */
export function check() {
  const failed = [];
  if (!runTool("@biomejs/biome/bin/biome", ["check", "--error-on-warnings", "."]))
    failed.push("format and lint");
  if (!runTool("typescript/bin/tsc", ["--noEmit", "-p", ROOT])) failed.push("types");
  const wrong = findWrongImports(ROOT);
  for (const line of wrong) console.error(line);
  if (wrong.length > 0) failed.push("import direction");
  const unused = findUnused(ROOT);
  for (const line of unused) console.error(line);
  if (unused.length > 0) failed.push("unused or hidden parts");
  return failed;
}

// Node resolves symbolic links in import.meta.filename but not in argv[1], so a start through a
// link matches only after realpathSync.
if (import.meta.filename === realpathSync(process.argv[1])) {
  const failed = check();
  console.error(
    failed.length > 0 ? `Failed: ${failed.join(", ")}` : "Format, types, imports and names are in order.",
  );
  process.exitCode = failed.length > 0 ? 1 : 0;
}
