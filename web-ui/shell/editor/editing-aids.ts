import { closeBrackets, closeBracketsKeymap } from "@codemirror/autocomplete";
import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { bracketMatching, foldGutter, foldKeymap, indentOnInput } from "@codemirror/language";
import {
  gotoLine,
  highlightSelectionMatches,
  openSearchPanel,
  search,
  searchKeymap,
} from "@codemirror/search";
import { EditorState, type Extension } from "@codemirror/state";
import {
  crosshairCursor,
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  rectangularSelection,
} from "@codemirror/view";
import { lastPress } from "../terminal/last-press.js";

/**
 * For how long Tab leaves the editor instead of indenting. This is practically forever, because the editor ends this
 * mode itself when the user presses any other key.
 */
const UNTIL_TYPED_MS = 2 ** 40;

/**
 * Tab indents the text. But if the user has reached the editor with Tab, the next Tab moves on to the next control,
 * until they type or click in the editor.
 */
const tabLeadsOn = [
  EditorView.contentAttributes.of({ "aria-description": "Escape, then Tab leads out." }),
  EditorView.domEventHandlers({
    focus: ({ relatedTarget }, view) => {
      // Without a `relatedTarget`, the focus came back to the whole window and not from another control.
      if (relatedTarget && lastPress() === "tab") view.setTabFocusMode(UNTIL_TYPED_MS);
    },
    pointerdown: (_, view) => view.setTabFocusMode(0),
  }),
];

/**
 * Returns what an editor for files needs besides its language, such as line numbers, search and undo. `save` runs when
 * the user presses the key for saving.
 */
export function editingAids(save: () => void): Extension {
  return [
    lineNumbers(),
    highlightActiveLineGutter(),
    highlightSpecialChars(),
    history(),
    foldGutter(),
    drawSelection(),
    dropCursor(),
    EditorState.allowMultipleSelections.of(true),
    indentOnInput(),
    bracketMatching(),
    closeBrackets(),
    rectangularSelection(),
    crosshairCursor(),
    highlightActiveLine(),
    highlightSelectionMatches(),
    search({ top: true }),
    tabLeadsOn,
    keymap.of([
      {
        key: "Mod-s",
        preventDefault: true,
        run: () => {
          save();
          return true;
        },
      },
      // The search's own keys have Ctrl+G for the next match, which F3 finds too, and none for replacing.
      { key: "Ctrl-g", run: gotoLine },
      { key: "Ctrl-h", mac: "Cmd-Alt-f", run: openSearchPanel },
      ...closeBracketsKeymap,
      ...defaultKeymap,
      ...searchKeymap,
      ...historyKeymap,
      ...foldKeymap,
      indentWithTab,
    ]),
  ];
}

/** A read-only editor can still be focused, otherwise it couldn't be scrolled and searched with the keyboard. */
export function readOnlyExtensions(isReadOnly: boolean): Extension {
  return [
    EditorState.readOnly.of(isReadOnly),
    EditorView.editable.of(!isReadOnly),
    isReadOnly ? EditorView.contentAttributes.of({ tabindex: "0" }) : [],
  ];
}
