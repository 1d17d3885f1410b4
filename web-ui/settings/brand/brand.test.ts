/*
 * Checks the texts about colours and about the written brand guide, and the conversion of form
 * text into a profile.
 */
import { expect, it } from "vitest";
import { colorText, writeBackText } from "./brand-texts.js";
import { profileOf } from "./profile-fields.js";

it.each([
  ["#003", "Ocean", "#003 (Ocean)"],
  ["#003", null, "#003"],
  [null, "Ocean", ""],
])("describes the colour %s with the name %s", (color, name, text) => {
  expect(colorText(color, name)).toBe(text);
});

it("reports what happened to the brand guide, and where the user's own file is now", () => {
  // Built from local time, and the text is formatted in local time too, so it reads 9:05 in any
  // time zone. The pattern leaves room for a suffix such as AM.
  const at = new Date(2026, 4, 1, 9, 5).toISOString();
  const path = "/home/ann/.claude/branding.yml";
  const written = writeBackText({ status: "written", path, at, backup: `${path}.before-voxbury-2` });
  expect(written).toMatch(
    /^Written to ~\/\.claude\/branding\.yml at 9:05.*\. Your previous file was saved as /,
  );
  // Only the file name of the backup is shown, without its folder.
  expect(written).toMatch(/ branding\.yml\.before-voxbury-2\.$/);
  expect(writeBackText({ status: "skipped-symlink", path, at })).toMatch(
    / is a link, so Plenara leaves it alone\. /,
  );
  // A status without a text of its own gives null.
  expect(writeBackText({ status: "skipped-signed-out", path, at })).toBeNull();
});

it("sends the changed fields of a client's brand, and splits addresses by line", () => {
  // Covers the spaces around each value and the blank line between addresses, which must not
  // become an empty entry.
  const typed = { vision: " Huge ", competitors: "https://a.example\n\n https://b.example \n" };
  expect(profileOf(typed)).toEqual({
    vision: "Huge",
    competitors: ["https://a.example", "https://b.example"],
  });
});
