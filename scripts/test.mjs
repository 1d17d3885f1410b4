import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ensureTools } from "./machine.mjs";
import { ensurePackages } from "./packages.mjs";
import { runTool } from "./run.mjs";

const sum = { passed: 0, failed: 0 };

async function testAll() {
  if (!ensureTools() || !ensurePackages()) return fail("tools and packages");
  const { buildIfStale } = await import("./build-parts.mjs");
  if (!(await buildIfStale())) return fail("build");
  const { check } = await import("./check.mjs");
  for (const name of check()) fail(name);
  for (const project of ["unit", "flows"]) runTests(project);
}

function runTests(project) {
  const folder = mkdtempSync(join(tmpdir(), "plenara-test-"));
  const report = join(folder, "report.json");
  const words = [
    "run",
    "--project",
    project,
    "--reporter=default",
    "--reporter=json",
    `--outputFile=${report}`,
  ];
  const succeeded = runTool("vitest/vitest.mjs", words);
  const { numPassedTests = 0, numFailedTests = 0 } = readReport(report);
  sum.passed += numPassedTests;
  sum.failed += numFailedTests;
  if (!succeeded && numFailedTests === 0) fail(`the ${project} tests`);
  rmSync(folder, { recursive: true, force: true });
}

function readReport(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch {
    return {};
  }
}

function fail(what) {
  console.error(`Failed: ${what}`);
  sum.failed++;
}

await testAll();
process.exitCode = sum.failed > 0 ? 1 : 0;
console.log(`${sum.passed} passed, ${sum.failed} failed`);
