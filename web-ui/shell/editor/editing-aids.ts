import { closeBrackets, closeBracketsKeymap } from "@codemirror/autocomplete";
import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { bracketMatching, foldGutter, foldKeymap, indentOnInput } from "@codemirror/language";
import { highlightSelectionMatches, search, searchKeymap } from "@codemirror/search";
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

/** The editor ends this itself with the next other key. */
const UNTIL_TYPED_MS = 2 ** 40;

/** Tab indents. But who came with Tab is on the way to what lies behind, until they type or press something here. */
const tabLeadsOn = [
  EditorView.contentAttributes.of({ "aria-description": "Escape, then Tab leads out." }),
  EditorView.domEventHandlers({
    focus: ({ relatedTarget }, view) => {
      // Without one, the whole window got the focus back.
      if (relatedTarget && lastPress() === "tab") view.setTabFocusMode(UNTIL_TYPED_MS);
    },
    pointerdown: (_, view) => view.setTabFocusMode(0),
  }),
];

/** What an editor can do besides taking letters. `save` is what its save key does. */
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
      ...closeBracketsKeymap,
      ...defaultKeymap,
      ...searchKeymap,
      ...historyKeymap,
      ...foldKeymap,
      indentWithTab,
    ]),
  ];
}

/** One that nobody can write in still takes the focus: how else would it be scrolled and searched by keyboard? */
export function readOnlyExtensions(isReadOnly: boolean): Extension {
  return [
    EditorState.readOnly.of(isReadOnly),
    EditorView.editable.of(!isReadOnly),
    isReadOnly ? EditorView.contentAttributes.of({ tabindex: "0" }) : [],
  ];
}
