import { spawnSync } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";

it("runs files that failed once more at the end, names them, and counts how they fared then", () => {
  const root = mkdtempSync(join(tmpdir(), "tests-"));
  const write = (name, text) => writeFileSync(join(root, name), text);
  write(
    "vitest.config.mjs",
    'export default { test: { projects: [{ test: { name: "unit", globals: true } }] } };',
  );
  write("good.test.mjs", 'it("a", () => {}); it("b", () => {});');
  const onceOnly = (work) => `import { existsSync, writeFileSync } from "node:fs";
    const isFirst = !existsSync(import.meta.filename + ".ran");
    writeFileSync(import.meta.filename + ".ran", "");
    ${work}`;
  write("busy.test.mjs", onceOnly('it("a", () => expect(isFirst).toBe(false)); it("b", () => {});'));
  write("stray.test.mjs", onceOnly('it("a", () => { if (isFirst) Promise.reject(new Error("stray")); });'));
  write(
    "killed.test.mjs",
    onceOnly('it("a", () => { if (isFirst) process.kill(process.pid, "SIGKILL"); });'),
  );
  write("broken.test.mjs", 'it("a", () => expect(1).toBe(2)); it("b", () => {});');
  write("unloadable.test.mjs", 'throw new Error("no");');

  const script = `const { runTests } = await import(${JSON.stringify(join(import.meta.dirname, "run-tests.mjs"))});
    console.log(JSON.stringify(runTests(${JSON.stringify(root)})));`;
  const { stdout } = spawnSync(process.execPath, ["--input-type=module", "-e", script], { encoding: "utf8" });
  const lines = stdout.trim().split("\n");
  expect(JSON.parse(lines.at(-1))).toEqual({ passed: 7, failed: 2 });
  expect(lines.slice(-6, -1).sort()).toEqual([
    "Failed at first, passed alone: busy.test.mjs",
    "Failed at first, passed alone: killed.test.mjs",
    "Failed at first, passed alone: stray.test.mjs",
    "Failed: broken.test.mjs",
    "Failed: unloadable.test.mjs",
  ]);
}, 60_000);
