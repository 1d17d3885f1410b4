/*
 * Tests three helpers of the kit, mostly with tables of cases: where the content policy is put
 * into an HTML preview, when a feature counts as on, and which key presses copy or paste in a
 * terminal.
 */
import { describe, expect, it } from "vitest";
import { isFeatureEnabled } from "./feature-enabled.js";
import { lockDownHtml } from "./html-preview.js";
import { classifyTerminalClipboardKey } from "./terminal-clipboard-key.js";

describe("lockDownHtml", () => {
  // Checks only the start of the policy, so its later directives can change without failing here.
  const policy =
    /^\s*(<!doctype html>)?<meta http-equiv="Content-Security-Policy" content="default-src 'none'; /;

  it.each([
    ["a doctype after blanks", "\n <!doctype html>\n<html><p>1</p>", "\n<html><p>1</p>"],
    ["no doctype", "<script>a()</script><!doctype html>", "<script>a()</script><!doctype html>"],
  ])("puts the policy before anything that loads: %s", (_, html, rest) => {
    const locked = lockDownHtml(html);
    expect(locked).toMatch(policy);
    // The rest must follow the policy's tag directly and unchanged. In the second case the doctype
    // comes after a script, so it stays there and the policy goes first.
    expect(locked.endsWith(`">${rest}`)).toBe(true);
  });
});

// A missing list or entry means on, but a listed feature without `enabled` is off.
it.each([
  [null, true],
  [[], true],
  [[{ id: "other", enabled: false }], true],
  [[{ id: "a", enabled: false }], false],
  [[{ id: "a" }], false],
  [[{ id: "a", enabled: true }], true],
])("a feature in %j is on: %s", (features, isOn) => expect(isFeatureEnabled(features, "a")).toBe(isOn));

describe("classifyTerminalClipboardKey", () => {
  // The last part is the key, in the case given: "ctrl+shift+C" becomes the key "C" with Ctrl and
  // Shift held.
  const press = (keys: string, hasSelection: boolean, isMac = false) => {
    const parts = keys.split("+");
    const has = (name: string) => parts.includes(name);
    const event = { ctrlKey: has("ctrl"), shiftKey: has("shift"), altKey: has("alt"), metaKey: has("meta") };
    return classifyTerminalClipboardKey({ ...event, key: parts.at(-1) ?? "" }, { isMac, hasSelection });
  };

  it.each([
    ["ctrl+c", "copy", null],
    ["ctrl+C", "copy", null],
    ["ctrl+shift+C", "copy", "copy"],
    ["ctrl+Insert", "copy", "copy"],
    ["ctrl+shift+V", "paste", "paste"],
    ["shift+Insert", "paste", "paste"],
    ["ctrl+v", null, null],
    ["ctrl+shift+Insert", null, null],
    ["ctrl+alt+c", null, null],
    ["meta+c", null, null],
    ["c", null, null],
  ])("%s with a selection: %s, without: %s", (keys, selected, unselected) => {
    // The third press is on a Mac with a selection, where no row may give a result.
    expect([press(keys, true), press(keys, false), press(keys, true, true)]).toEqual([
      selected,
      unselected,
      null,
    ]);
  });

  it("ignores the release of a key", () => {
    const event = { type: "keyup", key: "v", ctrlKey: true, shiftKey: true, altKey: false, metaKey: false };
    expect(classifyTerminalClipboardKey(event, { isMac: false, hasSelection: false })).toBeNull();
  });
});
