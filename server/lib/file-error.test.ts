/*
 * Checks which sentence `errorMessage` gives for a system error, by its code and path, and that an
 * unexplained code such as ENOENT keeps the system's own text.
 */
import { expect, it } from "vitest";
import { errorMessage } from "./log.js";

it.each([
  ["EACCES", "/data/a.json", /^Plenara has no rights to \/data\/a\.json\./],
  ["EROFS", "/data/a.json.lock", /^\/data\/a\.json can't be changed: /],
  ["ENOSPC", undefined, /^The disk is full\./],
  ["ENOENT", "/data/a.json", /^ENOENT: /],
])("explains %s if it can", (code, path, sentence) => {
  const error = Object.assign(new Error(`${code}: as the system says it`), { code, path });
  expect(errorMessage(error)).toMatch(sentence);
});
