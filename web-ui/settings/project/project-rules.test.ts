/*
 * Checks the plain functions behind the project settings, without rendering anything: searching
 * projects, turning SSH rows into saved entries, and checking and converting rows of test
 * accounts.
 */
import { describe, expect, it } from "vitest";
import { matchingProjects } from "./search-projects.js";
import { accountEntryOf, accountFault, accountRowOf, emptyAccountRow } from "./secrets/account-rows.js";
import { emptySshRow, portOf, sshEntriesOf, sshRowOf } from "./secrets/ssh-rows.js";

// Covers trimming, ignoring case, and matching by name, path or id. An empty search finds all
// projects, in their given order.
it.each([
  [" SHOP ", ["a1"]],
  ["/code/", ["a1", "b2"]],
  ["c3", ["c3"]],
  ["", ["a1", "b2", "c3"]],
  ["none", []],
])("finds projects by %o", (search, ids) => {
  // The first path has a capital letter, so "/code/" finds it only if case is ignored in the paths
  // too.
  const projects = [
    { id: "a1", name: "Shop", repoPath: "/Code/one" },
    { id: "b2", name: "Blog", repoPath: "/code/two" },
    { id: "c3", name: "Browsed", repoPath: "" },
  ];
  expect(matchingProjects(projects, search).map(({ id }) => id)).toEqual(ids);
});

describe("SSH rows", () => {
  const target = { alias: "shop", host: "shop.test", user: "deploy", identityFile: "/keys/shop" };

  it("are saved trimmed, and only if they are complete", () => {
    const row = { ...sshRowOf(target), host: " shop.test ", description: "  " };
    // Four copies of the complete row, each with a different required field left blank.
    const gaps = (["alias", "host", "user", "identityFile"] as const).map((field) => ({
      ...row,
      [field]: " ",
    }));
    // Only the complete row remains. It gets port 22 because the target has none, and its blank
    // description must not come back as text.
    expect(sshEntriesOf([row, ...gaps, emptySshRow])).toEqual([{ ...target, port: 22 }]);
  });

  // 65535 is the highest port, so 65536 falls back to 22, as do zero, fractions and empty text.
  it.each([
    ["2222", 2222],
    ["65536", 22],
    ["0", 22],
    ["1.5", 22],
    ["", 22],
  ])("read %o as the port %i", (text, port) => expect(portOf(text)).toBe(port));
});

describe("test accounts", () => {
  const stored = accountRowOf({ label: "admin", url: "https://a.test", username: "ada", hasPassword: true });

  // A row counts as renamed if its label differs from the stored one. A row without a stored label
  // is new, so its missing password is no fault here.
  it.each([
    ["nothing wrong", stored, null],
    ["a blank username", { ...stored, username: " " }, "Row 2 needs a label, URL and username."],
    ["half a URL", { ...stored, url: "a.test" }, /^Row 2 needs a full URL, for example https:/],
    ["a new name", { ...stored, label: "boss" }, "Row 2 was renamed. Enter its password again."],
    ["a new name and its password", { ...stored, label: "boss", password: "x" }, null],
    ["a new account, which the server judges", { ...stored, storedLabel: null }, null],
  ])("are checked: %s", (_, row, fault) => {
    // The row under test comes second, which is why the messages say "Row 2".
    const found = accountFault([stored, row]);
    if (fault instanceof RegExp) expect(found).toMatch(fault);
    else expect(found).toBe(fault);
  });

  it("send a password only if one was typed, and exactly as typed", () => {
    expect(accountEntryOf({ ...stored, label: " admin " })).toEqual({
      label: "admin",
      url: "https://a.test",
      username: "ada",
    });
    // Unlike the label, the password keeps its outer spaces, since they may be part of it.
    expect(accountEntryOf({ ...emptyAccountRow, password: " x " }).password).toBe(" x ");
  });
});
