/*
 * Runs the chosen rows one after another, prints a table line for each, and turns the outcome into
 * an exit code. A row that fails or misses its limit makes the code 1, but the rows after it still
 * run. Sandboxes left open are discarded when the process exits.
 */
import { loadavg } from "node:os";
import { discardSandbox, listOpenSandboxes, sweepAbandonedSandboxes } from "../test/bench/sandbox.js";
import { limitOf, type Measured, type Row } from "./measure.js";
import { rows } from "./rows.js";

const WIDTHS = [54, 35, 9, 9, 9] as const;

/** Measures and prints the rows whose texts contain all of the words. Returns the exit code. */
export async function runBench(words: readonly string[]): Promise<number> {
  // Without words, `every` is true for each row, so all of them run.
  const chosen = rows.filter(({ path, tool }) =>
    words.every((word) => `${path} ${tool}`.toLowerCase().includes(word.toLowerCase())),
  );
  if (chosen.length === 0) {
    console.error(`No row has these words. There are:\n${rows.map(({ path }) => `  ${path}`).join("\n")}`);
    return 1;
  }
  sweepAbandonedSandboxes();
  const discardAll = () => {
    for (const { root } of listOpenSandboxes()) discardSandbox(root);
  };
  process.once("exit", discardAll);
  // A signal's default action ends the process without an "exit" event. Calling `process.exit`
  // lets `discardAll` run.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.once(signal, () => process.exit(1));

  console.log(`Load of this machine: ${loadavg()[0]?.toFixed(1)}\n`);
  print("Path", "Bare tool", "takes", "ours", "at most", "");
  let isEachFine = true;
  for (const row of chosen) {
    try {
      const measured = await row.measure();
      const limit = limitOf(row.aim, measured);
      const isFine = measured.ours <= limit;
      isEachFine &&= isFine;
      print(row.path, row.tool, ...numbersOf(row, measured, limit), isFine ? "holds" : "MISSED");
      if (!isFine) for (const detail of measured.details ?? []) console.log(`  ${detail}`);
    } catch (error) {
      isEachFine = false;
      print(row.path, row.tool, "", "", "", `FAILED: ${error instanceof Error ? error.message : error}`);
    }
  }
  console.log(`\nLoad of this machine: ${loadavg()[0]?.toFixed(1)}`);
  return isEachFine ? 0 : 1;
}

function numbersOf({ unit }: Row, { bare, ours }: Measured, limit: number): [string, string, string] {
  // Values below 10 get one decimal if they have a unit: 4.26 becomes "4.3 ms". Counts have no
  // unit and stay whole.
  const show = (value: number) => `${value.toFixed(value < 10 && unit ? 1 : 0)} ${unit}`.trim();
  return [bare === undefined ? "" : show(bare), show(ours), show(limit)];
}

function print(...cells: string[]): void {
  const padded = cells.map((cell, at) => {
    const width = WIDTHS[at] ?? 0;
    // The first two cells hold text and align left, the three numbers align right, and the verdict
    // follows without padding.
    return at < 2 ? cell.padEnd(width) : at < WIDTHS.length ? cell.padStart(width) : `  ${cell}`;
  });
  console.log(padded.join("").trimEnd());
}
