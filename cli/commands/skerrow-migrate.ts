/*
 * Runs the migration of .skerrow data and turns its outcomes into a report. `migrateSkerrowData`
 * does the finding and sending; the code here checks the options, prints a block of lines for each
 * outcome and then the totals. A dry run prints the same report and stops before the checks for
 * failures.
 */
import { resolve } from "node:path";
import {
  type MigrationOutcome,
  migrateSkerrowData,
  pushSummary,
} from "../../server/cloud/skerrow/migrate-skerrow.js";
import { openContext } from "../open-context.js";
import { fail, oneLine, print } from "../output.js";

interface MigrateOptions {
  apply?: boolean;
  /**
   * Relative paths are resolved against the current directory. If a path is missing or empty, the
   * key is left out of the call altogether.
   */
  scanRoot?: string;
  homeSkerrow?: string;
  includeActivityLog?: boolean;
}

/** Moves what the retired memory tool kept in files to the team's memory. Without `apply`, only reports it. */
export async function migrateSkerrow(options: MigrateOptions): Promise<void> {
  const { apply = false, scanRoot, homeSkerrow, includeActivityLog = false } = options;
  const ctx = await openContext();
  const cloud = ctx.getCloudConfig();
  // Only a real run needs the cloud. A dry run goes on without it and passes on the missing
  // configuration as it is.
  if (apply && !cloud)
    return fail(
      "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury before running --apply.",
    );
  const { discovered, outcomes, stateWriteError } = await migrateSkerrowData(ctx, {
    apply,
    includeActivityLog,
    cloud,
    ...(scanRoot && { scanRoot: resolve(scanRoot) }),
    ...(homeSkerrow && { homeSkerrow: resolve(homeSkerrow) }),
  });
  print(`Discovered ${discovered} .skerrow ${discovered === 1 ? "directory" : "directories"}.`);
  print("");
  for (const outcome of outcomes) {
    for (const line of linesOf(outcome, { apply, includeActivityLog })) print(oneLine(line));
    print("");
  }
  // Adds up one number over all outcomes, including excluded and skipped ones.
  const sum = (count: (outcome: MigrationOutcome) => number) =>
    outcomes.reduce((total, outcome) => total + count(outcome), 0);
  const rest = includeActivityLog ? " (included)." : " (skipped — pass --include-activity-log to push them).";
  print(
    `Total: ${sum((each) => each.totalSnippets)} snippets across the run, ${sum((each) => each.buglogCollapsed)} buglog rows collapsed as redundant, ${sum((each) => each.memoryTelemetryCount)} memory.md rows classified telemetry${rest}`,
  );
  if (!apply) return print("Dry run only. Re-run with --apply to push for real.");
  if (stateWriteError) fail(`Migration state could not be saved: ${stateWriteError}`);
  const failed = outcomes.filter(({ error }) => error).length;
  if (failed > 0)
    fail(`${failed} project(s) failed to push. Re-run to retry — succeeded projects are skipped.`);
}

/**
 * Describes one outcome, with the special cases first: an excluded folder gets only its reason,
 * and an empty one a fixed text.
 */
function linesOf(
  outcome: MigrationOutcome,
  { apply, includeActivityLog }: { apply: boolean; includeActivityLog: boolean },
): string[] {
  const { root, slug, label, totalSnippets, memoryCount, memoryTelemetryCount: telemetry } = outcome;
  if (outcome.excluded) return [`  ${root}`, `    excluded: ${outcome.excludeReason}`];
  // Telemetry alone is enough for the full report. With 0 snippets and 5 telemetry rows, the user
  // still sees that 5 rows were skipped.
  if (totalSnippets === 0 && telemetry === 0)
    return [`  ${root}`, "    empty: no buglog/voxbury/memory-log knowledge found"];
  const memory = includeActivityLog
    ? `memory.md: ${memoryCount} rows (${telemetry} of them telemetry, included)`
    : `memory.md: ${memoryCount} prose kept, ${telemetry} telemetry skipped`;
  const { buglogRaw: raw, buglogCollapsed: collapsed, voxburyCount } = outcome;
  // With 10 raw rows of which 4 are redundant, this reads "10 rows -> 6 after collapsing 4
  // redundant".
  const counts = `buglog: ${raw} rows -> ${raw - collapsed} after collapsing ${collapsed} redundant, voxbury: ${voxburyCount}, ${memory} -> ${totalSnippets} snippets total`;
  const destination = slug === null ? `org-global (unregistered; label "${label}")` : `project "${slug}"`;
  return [`  ${root}`, `    destination: ${destination}`, `    ${counts}`, `    ${resultOf(outcome, apply)}`];
}

/**
 * The order of the checks matters: an unchanged project is reported as such even in a dry run, and
 * an error only counts when data was really sent. A failure can be partial, so 3 of 8 snippets
 * shows as "(3/8 reached the server)".
 */
function resultOf(outcome: MigrationOutcome, apply: boolean): string {
  const { skipped, error, sent, totalSnippets } = outcome;
  if (skipped) return "unchanged since the last migration. Nothing to send.";
  if (!apply) return "(dry run: nothing sent)";
  return error ? `FAILED: ${error} (${sent}/${totalSnippets} reached the server)` : pushSummary(outcome);
}
