/*
 * Runs the JetBrains key commands on a small object instead of a real editor view, so no page is
 * needed. `press` finds a command by its key and runs it, the command dispatches a transaction,
 * and the tests read the state that results.
 */
import { javascript } from "@codemirror/lang-javascript";
import { EditorSelection, EditorState, type Transaction } from "@codemirror/state";
import { keymap } from "@codemirror/view";
import { expect, it } from "vitest";
import { jetbrainsKeys } from "./jetbrains-keys.js";

/** Stands in for an editor, with only what its commands use. */
function editorOf(doc: string, anchor: number, head = anchor) {
  const editor = {
    state: EditorState.create({
      doc,
      selection: EditorSelection.single(anchor, head),
      extensions: [jetbrainsKeys(), javascript()],
    }),
    // Commands destructure `dispatch` from the editor, so this uses the variable `editor`; `this`
    // would be lost.
    dispatch(transaction: Transaction) {
      editor.state = transaction.state;
    },
    press(key: string): unknown {
      // An unknown key gives null, which is neither true nor false, so a missing binding can't
      // pass for a command that declined.
      const bindings = editor.state.facet(keymap).flat();
      return Reflect.apply(bindings.find((binding) => binding.key === key)?.run ?? (() => null), null, [
        editor,
      ]);
    },
    selected() {
      const { from, to } = editor.state.selection.main;
      return editor.state.sliceDoc(from, to);
    },
  };
  return editor;
}

it("expands the selection, and shrinks it again until something else changes", () => {
  const editor = editorOf("f(a + b);", 2);
  editor.press("Mod-w");
  const first = editor.selected();
  editor.press("Mod-w");
  expect(editor.selected().length).toBeGreaterThan(first.length);
  editor.press("Mod-Shift-w");
  expect(editor.selected()).toBe(first);
  // This insertion carries no steps effect, so the field forgets the expansions and shrinking
  // declines.
  editor.dispatch(editor.state.update({ changes: { from: 0, insert: " " } }));
  expect(editor.press("Mod-Shift-w")).toBe(false);
});

it.each([
  ["Mod-Shift-u", "Word", 1, "WORD"],
  ["Mod-Shift-u", "WORD", 1, "word"],
  ["Mod-Shift-j", "a   \n    b\nc", 0, "a b\nc"],
])("%s turns %j into %3$j", (key, text, at, expected) => {
  const editor = editorOf(text, at);
  expect(editor.press(key)).toBe(true);
  expect(editor.state.doc.toString()).toBe(expected);
});

it("puts the caret into a new block comment, and removes the comment again", () => {
  const editor = editorOf("a;", 0);
  editor.press("Mod-Shift-/");
  const { head } = editor.state.selection.main;
  // The caret is between the two spaces, inside the comment, so the second press finds and removes
  // it.
  expect([editor.state.sliceDoc(0, head), editor.state.sliceDoc(head)]).toEqual(["/* ", " */a;"]);
  editor.press("Mod-Shift-/");
  expect(editor.state.doc.toString()).toBe("a;");
});
