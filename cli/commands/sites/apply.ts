/*
 * Applies a TSV file of edits to the list of deployed sites. The parsed rows go to
 * `applySiteEdits` together with the current list, and its `send` callback passes an edit on to
 * the registry. Rows that can't be parsed don't stop the run: they are reported next to the other
 * rejected rows.
 */
import { readFile } from "node:fs/promises";
import { errorMessage } from "../../../server/lib/log.js";
import { applySiteEdits, parseSitesTsv } from "../../../server/sites/registry/sites-tsv.js";
import { openContext } from "../../open-context.js";
import { fail, oneLine, print, printError } from "../../output.js";
import { openRegistry, readRegistry } from "./registry.js";

export async function applySites(file: string, { dryRun = false }: { dryRun?: boolean }): Promise<void> {
  try {
    const registry = openRegistry(await openContext());
    const text = await readFile(file, "utf8").catch((error: unknown) => {
      throw new Error(`Failed to read ${file}: ${errorMessage(error)}`);
    });
    const { rows, errors } = parseSitesTsv(text);
    const applied = await applySiteEdits({
      rows,
      existing: await readRegistry(registry),
      dryRun,
      send: ({ id, name, status, liveUrl }) => registry.update(id, { name, status, liveUrl }),
    });
    const rejected = [...errors, ...applied.errors];
    for (const reason of rejected) printError(`  reject  ${oneLine(reason)}`);
    for (const reason of applied.failures) printError(`  failed  ${oneLine(reason)}`);
    print("");
    const counts = `Updated: ${applied.updated}, Unchanged: ${applied.unchanged}, Rejected: ${rejected.length}`;
    print(`${dryRun ? "[DRY RUN] " : ""}${counts}`);
    // Rejected and failed rows don't throw, so the exit code is what tells a script about them: no
    // rejected row and one failure give 0 + 1 > 0, so 1.
    if (rejected.length + applied.failures.length > 0) process.exitCode = 1;
  } catch (error) {
    fail(error);
  }
}
