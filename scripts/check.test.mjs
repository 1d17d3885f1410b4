import { spawnSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";

it("a clone is checked in any folder, and each check that failed is named", () => {
  const folder = mkdtempSync(join(tmpdir(), "a clone ä "));
  cpSync(import.meta.dirname, join(folder, "scripts"), { recursive: true });
  // This declares no packages. The tools aren't installed in this folder either, so every check that needs one fails.
  writeFileSync(join(folder, "package.json"), "{}");
  const { status, stderr } = spawnSync(process.execPath, [join(folder, "scripts/check.mjs")], {
    encoding: "utf8",
  });
  rmSync(folder, { recursive: true });
  expect({ status, last: stderr.trim().split("\n").at(-1) }).toEqual({
    status: 1,
    last: "Failed: format and lint, types, unused or hidden parts",
  });
});
