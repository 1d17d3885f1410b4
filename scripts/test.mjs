import { ensureTools } from "./machine.mjs";
import { ensurePackages } from "./packages.mjs";
import { runTests } from "./run-tests.mjs";

const sum = { passed: 0, failed: 0 };

async function testAll() {
  if (!ensureTools() || !ensurePackages()) return fail("tools and packages");
  const { buildIfStale } = await import("./build-parts.mjs");
  if (!(await buildIfStale())) return fail("build");
  const { check } = await import("./check.mjs");
  for (const name of check()) fail(name);
  const { passed, failed } = runTests();
  sum.passed += passed;
  sum.failed += failed;
}

function fail(what) {
  console.error(`Failed: ${what}`);
  sum.failed++;
}

await testAll();
process.exitCode = sum.failed > 0 ? 1 : 0;
console.log(`${sum.passed} passed, ${sum.failed} failed`);
