/*
 * Reads the source text of the web UI, finds the files that create a `DraftKind` and show a
 * password field, and fails with the names of those that don't set `hasSecret: true`.
 */
import { readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, it } from "vitest";

const PAGE = join(import.meta.dirname, "../..");

/** What was typed stays in the browser's storage after its tab has closed, so it must not contain passwords. */
it("stores no form with a password when its tab closes", () => {
  const files = readdirSync(PAGE, { recursive: true, encoding: "utf8" })
    .filter((name) => /\.tsx?$/.test(name) && !name.includes(".test."))
    .map((name) => ({ name, text: readFileSync(join(PAGE, name), "utf8") }));
  const withPassword = files.filter(({ text }) => /type(=|: |=\{.*)"password"/.test(text));
  // The field may also be in a component that the form imports: `key-field.tsx` is found as
  // `/key-field.js"`.
  const forms = files.filter(
    ({ name, text }) =>
      text.includes("new DraftKind<") &&
      withPassword.some(
        (field) => field.name === name || text.includes(`/${basename(field.name, ".tsx")}.js"`),
      ),
  );
  // If the patterns stopped matching, the list below would be empty and prove nothing.
  expect(forms.length).toBeGreaterThan(3);
  const open = forms.filter(({ text }) => !/new DraftKind<[^;]*hasSecret: true/.test(text));
  expect(open.map(({ name }) => name)).toEqual([]);
});
