/*
 * Provides JetBrains key bindings as a CodeMirror extension, partly with library commands and
 * partly with commands defined here. Expanding and shrinking the selection share the `steps`
 * field, and each writes its new record in the same transaction as the selection. The commands
 * written here return false when they have nothing to do, without dispatching anything.
 */
import {
  copyLineDown,
  deleteLine,
  moveLineDown,
  moveLineUp,
  selectParentSyntax,
  toggleBlockComment,
  toggleLineComment,
} from "@codemirror/commands";
import { gotoLine, openSearchPanel, selectNextOccurrence, selectSelectionMatches } from "@codemirror/search";
import {
  type ChangeSpec,
  type EditorSelection,
  type Extension,
  Prec,
  StateEffect,
  StateField,
  type Transaction,
} from "@codemirror/state";
import { type Command, type KeyBinding, keymap } from "@codemirror/view";

interface Steps {
  /** The selections before each expansion, which shrinking restores one by one. */
  before: readonly EditorSelection[];
  /** The selection after the last expansion or shrinking. */
  made: EditorSelection | null;
}

const setSteps = StateEffect.define<Steps>();

/**
 * The expansions that the user can undo by shrinking the selection. Any other change of the selection or the text
 * clears them.
 */
const steps = StateField.define<Steps>({
  create: () => ({ before: [], made: null }),
  update(value, { effects, docChanged, selection }) {
    // The effect must be checked first. Expanding and shrinking also set a selection, so the line
    // after would clear the record they just made.
    const given = effects.find((effect) => effect.is(setSteps));
    if (given?.is(setSteps)) return given.value;
    return docChanged || selection ? { before: [], made: null } : value;
  },
});

const expandSelection: Command = ({ state, dispatch }) => {
  // The library command runs with a substitute `dispatch` that only notes the selection, so the
  // editor sees just the one transaction below, with the effect.
  let wider: EditorSelection | null = null;
  selectParentSyntax({
    state,
    dispatch: (transaction: Transaction) => {
      wider = transaction.newSelection;
    },
  });
  const made: EditorSelection | null = wider;
  if (!made || state.selection.eq(made)) return false;
  // Expanding from A to B to C leaves `before` as [A, B] and `made` as C. Shrinking then selects B
  // and leaves [A] and B.
  const before = [...state.field(steps).before, state.selection];
  dispatch(state.update({ selection: made, effects: setSteps.of({ before, made }), scrollIntoView: true }));
  return true;
};

const shrinkSelection: Command = ({ state, dispatch }) => {
  const { before, made } = state.field(steps);
  const last = before.at(-1);
  if (!last || !made || !state.selection.eq(made)) return false;
  const effects = setSteps.of({ before: before.slice(0, -1), made: last });
  dispatch(state.update({ selection: last, effects, scrollIntoView: true }));
  return true;
};

const toggleCase: Command = ({ state, dispatch }) => {
  const changes = state.selection.ranges.flatMap((range): ChangeSpec[] => {
    // An empty range stands for the word at the caret. Without a word there, the text is empty and
    // the range adds no change.
    const { from, to } = range.empty ? (state.wordAt(range.head) ?? range) : range;
    const text = state.sliceDoc(from, to);
    const upper = text.toUpperCase();
    // Only text that is already upper case becomes lower case, so "Word" gives "WORD" and then
    // "word".
    return text ? [{ from, to, insert: text === upper ? text.toLowerCase() : upper }] : [];
  });
  if (changes.length === 0) return false;
  dispatch(state.update({ changes, userEvent: "input" }));
  return true;
};

const joinLines: Command = ({ state, dispatch }) => {
  const { doc } = state;
  // A set, because two ranges can touch the same line, and its break must be replaced only once.
  const breaks = new Set<number>();
  for (const { from, to } of state.selection.ranges) {
    const first = doc.lineAt(from).number;
    const last = Math.max(doc.lineAt(to).number, first + 1);
    for (let line = first; line < Math.min(last, doc.lines); line += 1) breaks.add(line);
  }
  const changes = [...breaks].map((number): ChangeSpec => {
    const line = doc.line(number);
    const next = doc.line(number + 1);
    const blanks = next.text.length - next.text.trimStart().length;
    // For "a   " followed by "    b", this replaces positions 1 to 9 with one space.
    return { from: line.from + line.text.trimEnd().length, to: next.from + blanks, insert: " " };
  });
  if (changes.length === 0) return false;
  dispatch(state.update({ changes, userEvent: "input" }));
  return true;
};

/**
 * Without a selection, moves the caret into the new comment. The library leaves it in front, where the next press would
 * add another comment instead of removing this one.
 */
const toggleBlock: Command = ({ state, dispatch }) =>
  toggleBlockComment({
    state,
    dispatch(transaction: Transaction) {
      const { changes } = transaction;
      const carets: number[] = [];
      changes.iterChanges((_from, _to, from, _end, inserted) => {
        const gap = inserted.toString().indexOf("  ");
        if (gap >= 0) carets.push(from + gap + 1);
      });
      const [anchor] = carets;
      const isAtCaret = state.selection.ranges.length === 1 && state.selection.main.empty;
      if (!isAtCaret || anchor === undefined) dispatch(transaction);
      else dispatch(state.update({ changes, selection: { anchor }, scrollIntoView: true }));
    },
  });

const bindings: readonly [key: string, run: Command][] = [
  ["Mod-d", copyLineDown],
  ["Mod-y", deleteLine],
  ["Mod-/", toggleLineComment],
  ["Mod-Shift-/", toggleBlock],
  ["Alt-Shift-ArrowUp", moveLineUp],
  ["Mod-Shift-ArrowUp", moveLineUp],
  ["Alt-Shift-ArrowDown", moveLineDown],
  ["Mod-Shift-ArrowDown", moveLineDown],
  ["Alt-j", selectNextOccurrence],
  ["Mod-Alt-Shift-j", selectSelectionMatches],
  ["Mod-w", expandSelection],
  ["Mod-Shift-w", shrinkSelection],
  ["Mod-g", gotoLine],
  ["Mod-r", openSearchPanel],
  ["Mod-Shift-u", toggleCase],
  ["Mod-Shift-j", joinLines],
];

/**
 * The field must come with the keys, because the selection commands read it and `state.field`
 * throws if it is absent. High precedence tries these keys before keymaps of normal precedence,
 * and `preventDefault` stops the browser's own action, such as reloading on Mod-r, even if a
 * command returns false.
 */
export function jetbrainsKeys(): Extension {
  const keys = bindings.map(([key, run]): KeyBinding => ({ key, run, preventDefault: true }));
  return [steps, Prec.high(keymap.of(keys))];
}
