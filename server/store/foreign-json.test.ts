/*
 * Checks that a change to a shared JSON file is computed again if the file changes before it is
 * replaced.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fileSandbox } from "../../test/bench/index.js";
import { changeForeignJson } from "./foreign-json.js";

it("loses nothing that another program writes in the meantime", async () => {
  const path = join(fileSandbox().home, "settings.json");
  writeFileSync(path, '{"a": 1}');
  let attempts = 0;
  await changeForeignJson(path, (current) => {
    // Only the first attempt interferes, so the second one gets `theirs` and can finish.
    if (++attempts === 1) writeFileSync(path, '{"a": 1, "theirs": 2}');
    return JSON.stringify({ ...current, ours: 3 });
  });
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ a: 1, theirs: 2, ours: 3 });
});
