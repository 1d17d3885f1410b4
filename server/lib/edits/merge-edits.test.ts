/*
 * Checks how a user's edits are merged with a record that others may have changed, by comparing
 * three states: the values when editing began, the values sent and the values stored now. Tables
 * of cases drive `mergeEdits` through merges and refusals, while rows and typed texts are tested
 * directly on the functions it builds on. The tables order their columns differently, so a new
 * case must follow the callback at the end of its own table.
 */
import { describe, expect, it } from "vitest";
import { mergeEdits, mergeRows } from "./merge-edits.js";
import { mergeTyped } from "./merge-texts.js";

describe("saving a user's edits while others changed the record", () => {
  // Ends with a line break, so that text put after it is a new line and not a change of "- one".
  const notes = "# Shop\n\n- one\n";
  // An entry's origin decides its fate: with [1, 2] at the start, [2, 3] sent and [1, 2, 4]
  // stored, 1 goes because the user removed it, and 4 stays because the user never saw it.
  it.each<[string, object, object, object, object]>([
    [
      "keeps fields that were not touched",
      { began: { name: "a" }, sent: { name: "b" } },
      { name: "a", group: "theirs" },
      {},
      { name: "b", group: "theirs" },
    ],
    [
      "takes a whole form for its touched fields",
      { began: { name: "a", group: "old" }, sent: { name: "b", group: "old" } },
      { name: "a", group: "theirs" },
      {},
      { name: "b", group: "theirs" },
    ],
    [
      "adds to a list and takes out of it",
      { began: { ids: [1, 2] }, sent: { ids: [2, 3] } },
      { ids: [1, 2, 4] },
      {},
      { ids: [2, 3, 4] },
    ],
    [
      "takes the last out of a list to which others have added",
      { began: { ids: [1] }, sent: { ids: null } },
      { ids: [1, 2] },
      {},
      { ids: [2] },
    ],
    [
      "changes an object by its keys, and takes out what was taken out",
      { began: { map: { a: "x", b: "y" } }, sent: { map: { a: "z" } } },
      { map: { a: "x", b: "y", c: "theirs" } },
      {},
      { map: { a: "z", c: "theirs" } },
    ],
    [
      "keeps both lines that were added at one end",
      { began: { text: notes }, sent: { text: `${notes}- mine` } },
      { text: `${notes}- theirs\n` },
      {},
      { text: `${notes}- theirs\n- mine\n` },
    ],
    [
      "adds a line once that is saved again after somebody has written before it",
      { began: { text: notes }, sent: { text: `${notes}- mine` } },
      { text: `${notes}- theirs\n- mine\n` },
      {},
      { text: `${notes}- theirs\n- mine\n` },
    ],
    [
      "knows that empty, null and missing are one",
      { began: { group: "" }, sent: { group: "mine" } },
      { group: null },
      {},
      { group: "mine" },
    ],
  ])("%s", async (_, { began, sent }: { began?: object; sent?: object }, stored, options, expected) => {
    // `toEqual` ignores keys whose value is undefined, so these cases don't tell a removed field
    // from one that is left as undefined.
    expect(await mergeEdits(stored, sent ?? {}, began, options)).toEqual(expected);
  });

  // Field by field, the new host would be saved with bob, a pair that nobody entered. As one
  // value, the two changes clash.
  const login = { together: ["host", "user"] };
  it.each<[string, object, object, object, object, string[]]>([
    ["a name", { name: "a" }, { name: "mine" }, { name: "theirs" }, {}, ["name"]],
    ["one line of a text", { text: "a\nb\n" }, { text: "a\nmine\n" }, { text: "a\ntheirs\n" }, {}, ["text"]],
    [
      "both prices of one package",
      { packages: [{ name: "a", price: 9 }, { name: "b" }] },
      { packages: [{ name: "a", price: 14 }, { name: "b" }] },
      { packages: [{ name: "a", price: 12 }, { name: "b" }] },
      {},
      ["packages"],
    ],
    [
      "a host and somebody else's user for it",
      { host: "old", user: "ann" },
      { host: "new", user: "ann" },
      { host: "old", user: "bob" },
      login,
      ["host", "user"],
    ],
  ])("refuses to mix %s", async (_, began, sent, stored, options, fields) => {
    const saving = mergeEdits(stored, sent, began, options);
    // The list of fields has to match in full and in order, while other properties of the error
    // may differ.
    await expect(saving).rejects.toMatchObject({ code: "CONFLICT", cause: { fields } });
  });

  it("treats a row of a list as one value", () => {
    const [old, mine, theirs] = ["old", "mine", "theirs"].map((host) => ({ alias: "web", host }));
    // The rows are matched by alias, so another host is a change of the same row and not a second
    // row.
    const merge = (...[stored, sent, began]: (typeof old)[][]) =>
      mergeRows(stored ?? [], sent ?? [], began, (row) => row?.alias ?? "");
    const added = { alias: "db", host: "db" };
    // "db" is missing from both the sent and the first list, so it counts as added by others and
    // not as deleted by the user.
    expect(merge([old, added], [mine], [old])).toEqual([mine, added]);
    expect(() => merge([theirs], [mine], [old])).toThrow("Somebody else has changed this");
    // Others deleted the row that the user changed. It must not come back without asking.
    expect(() => merge([], [mine], [old])).toThrow("Somebody else has changed this");
  });
});

describe("a text that was typed into a field", () => {
  it.each([
    ["has the file's line ends", "a\nb\nmine\n", "a\r\nb\r\n", "a\r\nb\r\n", "a\r\nb\r\nmine\r\n"],
    ["keeps both additions with them", "a\nmine", "a", "a\r\ntheirs\r\n", "a\r\ntheirs\r\nmine\r\n"],
    [
      "may hold what looks like git's marks",
      "=======\nmine\n",
      "=======\n",
      "=======\ntheirs\n",
      "=======\ntheirs\nmine\n",
    ],
    ["is not mixed into a line that was rewritten", "a\nmine\n", "a\nb\n", "a\ntheirs\n", null],
  ])("%s", async (_, local, base, incoming, expected) => {
    // Null means that the texts can't be combined, which `mergeEdits` reports as a clash of the
    // field.
    expect(await mergeTyped({ local, base, incoming })).toBe(expected);
  });
});
