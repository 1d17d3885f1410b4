/*
 * Scans the program's own source and user documentation for texts that send the reader to a place
 * in the settings. The first test fails if such a text names a path that splitAtSettingsPaths
 * doesn't recognize, and the second if a screen shows a path as plain text. The rooms are relative
 * paths, so the tests must run in the repository's root.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { splitAtSettingsPaths } from "../../../common/settings-paths.js";

const ROOMS = ["common", "server", "web-ui", "cli", "mcp", "desktop", "docs/user"];

/**
 * Leaves out tests and the files with settings-paths in their names.
 */
const filesOf = (room: string) =>
  readdirSync(room, { recursive: true, encoding: "utf8" })
    .filter((name) => /\.(?:tsx?|md)$/.test(name) && !/\.test\.tsx?$|settings-paths/.test(name))
    .map((name) => join(room, name));

it("mentions no setting that doesn't exist", () => {
  const named = ROOMS.flatMap(filesOf).flatMap((file) =>
    // Join the lines of each file, because a text may continue on the next line.
    [
      ...readFileSync(file, "utf8")
        .replace(/\s+/g, " ")
        .matchAll(/(?<!Profile )\bSettings (?:→|>) .{0,40}|\bin Settings\b.{0,40}/g),
    ].map(([text]) => ({ file, text })),
  );
  // Without this, a pattern or folder that no longer matches anything would let the test pass
  // unnoticed.
  expect(named.length).toBeGreaterThan(50);
  // A path without a tab counts only if no further arrow follows it, because that arrow would lead
  // to a tab that wasn't recognized.
  const isThere = (text: string) =>
    splitAtSettingsPaths(text).some(
      ({ path }, index, pieces) => path && (path.tab || !/^ (?:→|>)/.test(pieces[index + 1]?.text ?? "")),
    );
  const wrong = named.filter(({ text }) => !isThere(text));
  expect(wrong).toEqual([]);
});

it("links each setting that a screen's text mentions", () => {
  const dead = filesOf("web-ui").flatMap((file) =>
    [...readFileSync(file, "utf8").matchAll(/<(\w+)[^<>]*>[^<>{}]*Settings → [^<>{}]*<\//g)]
      .filter(([, element]) => !["TextWithSettingsPaths", "CloudOff"].includes(element ?? ""))
      .map(([text]) => ({ file, text })),
  );
  expect(dead).toEqual([]);
});
