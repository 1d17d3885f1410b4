/*
 * Runs prepareProfile on a temporary folder and compares the Preferences file it leaves behind,
 * starting from no file, a filled one and one that isn't valid JSON.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { prepareProfile } from "./prepare-profile.js";

const ours = { profile: { default_content_setting_values: { automatic_downloads: 1 } } };

it.each<[string, string | null, unknown]>([
  ["a new profile", null, ours],
  [
    "one that is in use, with what its browser has noted",
    JSON.stringify({ profile: { name: "Ada", default_content_setting_values: { geolocation: 2 } } }),
    { profile: { name: "Ada", default_content_setting_values: { geolocation: 2, automatic_downloads: 1 } } },
  ],
  ["one that can't be read", "{", "{"],
])("lets a page save several files in a row, in %s", async (_, before, after) => {
  const folder = mkdtempSync(join(tmpdir(), "profile-"));
  const preferences = join(folder, "Default", "Preferences");
  mkdirSync(join(folder, "Default"));
  // Null writes no file, so reading fails with ENOENT and the preferences start from an empty
  // object.
  if (before !== null) writeFileSync(preferences, before);
  await prepareProfile(folder);
  const text = readFileSync(preferences, "utf8");
  // A string means the file must stay untouched. Otherwise toMatchObject ignores the other
  // preferences that get added, such as credentials_enable_service.
  if (typeof after === "string") expect(text).toBe(after);
  else expect(JSON.parse(text)).toMatchObject(Object(after));
});
