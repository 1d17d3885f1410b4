import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { ROOT, runTool } from "./run.mjs";

/**
 * For how long to run failed test files again. If there are more failures than fit into this time, a busy machine isn't
 * the cause.
 */
const RETRIES_MS = 10 * 60_000;

/**
 * Runs all tests, and then each failed file again on its own, because tests can run out of time on a busy machine.
 * Returns how many tests passed and failed in the end.
 */
export function runTests(root = ROOT) {
  const first = runFiles(root);
  const files = new Map(first.files.map((file) => [file.path, file]));
  const failed = first.files.filter(({ isFine }) => !isFine);
  const isBroken =
    first.files.length === 0 || first.hasOtherErrors || (!first.succeeded && failed.length === 0);
  if (isBroken) console.error("Failed: the test run, outside its files");

  const end = Date.now() + RETRIES_MS;
  for (const { path, project } of failed) {
    if (Date.now() > end) break;
    console.log(`\nOnce more, alone: ${relative(root, path)}`);
    const again = runFiles(root, ["--project", project, path]);
    const file = again.files.find((each) => each.path === path);
    if (file) files.set(path, { ...file, isFine: file.isFine && again.succeeded });
  }
  for (const { path } of failed) {
    const outcome = files.get(path).isFine ? "Failed at first, passed alone" : "Failed";
    console.log(`${outcome}: ${relative(root, path)}`);
  }

  const sum = { passed: 0, failed: isBroken ? 1 : 0 };
  for (const file of files.values()) {
    sum.passed += file.passed;
    sum.failed += file.isFine ? 0 : Math.max(file.failed, 1);
  }
  return sum;
}

function runFiles(root, words = []) {
  const folder = mkdtempSync(join(tmpdir(), "plenara-test-"));
  const report = join(folder, "report.json");
  const reporters = ["--reporter=default", `--reporter=${join(import.meta.dirname, "file-report.mjs")}`];
  const succeeded = runTool("vitest/vitest.mjs", ["run", "--root", root, ...reporters, ...words], {
    cwd: root,
    env: { ...process.env, FILE_REPORT: report },
  });
  const result = { succeeded, ...readReport(report) };
  rmSync(folder, { recursive: true, force: true });
  return result;
}

/** Returns an empty report if the test runner itself failed, because it then wrote none. */
function readReport(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch {
    return { files: [], hasOtherErrors: false };
  }
}
