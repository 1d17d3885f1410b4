/*
 * Checks the small rules around a terminal that need no emulator or server: what happens to typed,
 * pasted and copied text, how files reach a program, which keys the page keeps, and when to
 * reconnect or log. The functions are called directly with plain values. Where time or chance
 * matters, the test passes in its own clock or random number, so results are repeatable.
 */
import { describe, expect, it } from "vitest";
import { reconnectPauseMs } from "./connection.js";
import { decodeOsc52Payload, isCopyableText } from "./copied-text.js";
import { isWanted } from "./debug-log.js";
import { pastedFile, typedPath } from "./pasted-files.js";
import { uploadTargetOf } from "./terminal-id.js";
import { isAppShortcutKey } from "./terminal-keys.js";
import { cleanPastedText, HeldKeys, inputPieces } from "./typed-text.js";

describe("typed text", () => {
  it("is split into pieces that the server accepts, never inside a character", () => {
    // An emoji takes two UTF-16 units. After 65,535 letters, a cut at exactly 65,536 would
    // separate the halves of the first one.
    const text = `${"a".repeat(65_535)}${"😀".repeat(40_000)}`;
    const pieces = inputPieces(text);
    expect(pieces.join("")).toBe(text);
    expect(Math.max(...pieces.map((piece) => piece.length))).toBeLessThanOrEqual(65_536);
    // Without the `u` flag, this finds a piece that starts with the second half of a pair or ends
    // with the first half.
    expect(pieces.filter((piece) => /^[\udc00-\udfff]|[\ud800-\udbff]$/.test(piece))).toEqual([]);
    expect(inputPieces("")).toEqual([]);
  });

  it("loses its control characters if it was pasted", () => {
    // Line breaks and tabs stay. Without its escape character, `[201~` is plain text and can no
    // longer end a bracketed paste early.
    expect(cleanPastedText("one\r\n\ttwo\x1b[201~\x9b201~rm -rf\x03\x7f é😀\n")).toBe(
      "one\r\n\ttwo[201~201~rm -rf é😀\n",
    );
  });

  it("waits for a connection in order, each key for a moment", () => {
    let now = 0;
    let drops = 0;
    const held = new HeldKeys(
      () => {
        drops += 1;
      },
      () => now,
    );
    for (const key of "he") held.add(key);
    now = 2_999;
    held.add("y");
    expect(held.take()).toEqual(["h", "e", "y"]);
    expect(held.take()).toEqual([]);
    held.add("a");
    // "a" was added at 2,999 and is now exactly 3,000 ms old, which is already too old. "h" was
    // still sent at 2,999 ms.
    now += 3_000;
    expect(held.take()).toEqual([]);
    held.add("b");
    now += 2_999;
    held.add("c");
    // "b" reaches 3,000 ms while "c" is 1 ms old, so age counts per key. The two drops are "a" and
    // "b".
    now += 1;
    expect(held.take()).toEqual(["c"]);
    expect(drops).toBe(2);
  });
});

it("waits longer before each reconnect, up to a limit", () => {
  // The fixed random number makes the pauses exact. They grow by 1, 2, 4 and 8 seconds, then stay
  // at 30.5 seconds, even for attempt 40.
  const pauses = [0, 1, 2, 3, 4, 5, 40].map((attempt) => reconnectPauseMs(attempt, () => 0.5));
  expect(pauses).toEqual([1_500, 2_500, 4_500, 8_500, 16_500, 30_500, 30_500]);
});

// Base64 turns three bytes into four characters. For 262,144 bytes that takes 87,382 groups, thus
// 349,528 characters, which can hold up to 262,146 bytes.
describe("copied text", () => {
  it.each([
    ["a text", "c;YWJj", "abc"],
    ["a text without a selection letter", "YWJj", "abc"],
    ["text in UTF-8", "c;w6nwn5iA", "é😀"],
    ["the question after the clipboard", "c;?", null],
    ["nothing", "c;", null],
    ["what is no Base64", "c;*", null],
    ["the longest", `c;${"A".repeat(349_528)}`, "\0".repeat(262_146)],
    ["one that is too long", `c;${"A".repeat(349_531)}`, null],
  ])("decodes %s", (_, payload, text) => {
    // Compares before expecting, so that a failure doesn't print a quarter of a million
    // characters.
    expect(decodeOsc52Payload(payload) === text).toBe(true);
  });

  it("is kept unless it is blank or too long", () => {
    expect(["a", "   \n", "x".repeat(262_144), "x".repeat(262_145)].map(isCopyableText)).toEqual([
      true,
      false,
      true,
      false,
    ]);
  });
});

describe("files", () => {
  const clipboard = (names: string[], text = "") => ({
    files: names.map((name) => new File(["x"], name)),
    items: [],
    getData: () => text,
  });

  // Text next to a picture wins, because spreadsheets add a picture of the copied cells. Text that
  // only repeats the file's name doesn't count.
  it.each([
    ["a picture from the screen", clipboard(["image.png"]), "image.png"],
    ["cells of a spreadsheet", clipboard(["image.png"], "1\t2"), undefined],
    ["a file with its name as text", clipboard(["plan.pdf"], "plan.pdf"), "plan.pdf"],
    ["text", clipboard([], "1"), undefined],
  ])("finds the file of a paste: %s", (_, given, name) => {
    expect(pastedFile(given)?.name).toBe(name);
  });

  // Agents get the bare path, while shells get quotes because of the space. The spaces around it
  // separate it from other input.
  it.each([
    ["card1", " /tmp/a b.png "],
    ["__focus__f1", " /tmp/a b.png "],
    ["__shell__site", " '/tmp/a b.png' "],
    ["__focus_shell__f1__2", " '/tmp/a b.png' "],
  ])("types a path into %s", (id, typed) => {
    expect(typedPath(id, "/tmp/a b.png")).toBe(typed);
  });

  it("quotes a path only if a shell needs it", () => {
    expect(typedPath("__shell__a", "/tmp/17-plan.pdf")).toBe(" /tmp/17-plan.pdf ");
    // A single quote can't be escaped inside single quotes, so the quoting ends, adds `\'` and
    // starts again.
    expect(typedPath("__shell__a", "/tmp/it's $(x)")).toBe(" '/tmp/it'\\''s $(x)' ");
    expect(typedPath("__shell__a", "C:\\My files\\a.png")).toBe(' "C:\\My files\\a.png" ');
  });

  // Only a number after two underscores is a shell's number, so "1-2" stays whole and "1-2__6"
  // loses its end.
  it.each([
    ["card1", { type: "task", taskId: "card1" }],
    ["__shell__a0", { type: "project", slug: "a0" }],
    ["__focus__1-2", { type: "focus", sessionId: "1-2" }],
    ["__focus_shell__1-2", { type: "focus", sessionId: "1-2" }],
    ["__focus_shell__1-2__6", { type: "focus", sessionId: "1-2" }],
    ["__claude_setup__", null],
  ])("are stored for the owner of the terminal %s", (id, target) => {
    expect(uploadTargetOf(id)).toEqual(target);
  });
});

it("leaves two keys to the page", () => {
  // Has no `type`, which the check treats like a keydown.
  const press = (key: string, held: string) => ({
    key,
    ctrlKey: held.includes("ctrl"),
    metaKey: held.includes("cmd"),
    shiftKey: held.includes("shift"),
    altKey: held.includes("alt"),
    repeat: false,
    defaultPrevented: false,
    target: null,
  });
  const keys = [
    ["j", "ctrl"],
    ["j", "cmd"],
    ["S", "ctrl shift"],
    ["J", "ctrl shift"],
    ["j", "ctrl alt"],
    ["j", ""],
    ["g", "ctrl"],
    ["Escape", ""],
  ] as const;
  // The first three presses are the ones to keep. Shift or Alt turns the folding key into one for
  // the program.
  expect(keys.filter(([key, held]) => isAppShortcutKey(press(key, held)))).toEqual(keys.slice(0, 3));
});

it.each([
  ["terminal:*", true],
  ["a, terminal:ws", true],
  ["*", true],
  ["terminal", false],
  ["terminal:w*", false],
  ["", false],
])("logs terminal:ws for the setting %s: %s", (setting, expected) => {
  expect(isWanted("terminal:ws", setting)).toBe(expected);
});
