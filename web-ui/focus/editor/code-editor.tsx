/*
 * Wraps a CodeMirror editor in a React component that creates it once and then changes it only by
 * dispatching to it. The first effect builds the editor and its controller, and the later effects
 * send key bindings, language, read-only state and comments into it. Effects run in their written
 * order, so the creating one has to stay first: the others find the editor through a ref. Edits
 * flow back through an update listener, which informs the controller and reports the caret.
 */
import { Compartment, EditorState, Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { type RefObject, useEffect, useEffectEvent, useRef } from "react";
import { editingAids, readOnlyExtensions } from "../../shell/editor/editing-aids.js";
import { languageByName } from "../../shell/editor/languages.js";
import { focusEditorTheme } from "../../shell/editor/theme.js";
import { loadEditorKeymap, registerEditorSave } from "../../theme/editor-keymaps.js";
import { useEditorKeymap } from "../../theme/editor-settings-hooks.js";
import { claudeChangeMarks } from "./claude-changes.js";
import { EditorController } from "./editor-controller.js";
import { type ReviewBundle, reviewCommentExtension, setReviewComments } from "./review-comments.js";
import { type Caret, caretOf } from "./selection-lines.js";

export interface CodeEditorProps {
  /** Only the first value is used. After that, the editor owns the text. */
  initialText: string;
  /** Returns the line where the caret is at first. Defaults to the first one. */
  findLine?: () => number | undefined;
  language: string | null;
  readOnly: boolean;
  editorRef?: RefObject<EditorController | null>;
  onDirtyChange?: (isDirty: boolean) => void;
  onCursor?: (caret: Caret) => void;
  onSave?: () => void;
  /**
   * Whether this is present, and whether it has onApply, only counts at the first render. Later
   * values can change the comments and what the handlers do.
   */
  review?: ReviewBundle;
  label?: string;
}

/**
 * One shared array, so that an editor without comments gets the same reference at each render. A
 * new array each time would run the comments effect again and again.
 */
const NO_COMMENTS: ReviewBundle["comments"] = [];

export function CodeEditor(props: CodeEditorProps) {
  const { initialText, language, readOnly, editorRef, review, label = "Code editor" } = props;
  const { keys } = useEditorKeymap();
  const frame = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView>(null);
  // Each compartment is a slot whose content can be swapped without rebuilding the state. They
  // have to stay the same objects for the life of the editor, because reconfiguring finds a slot
  // by identity.
  const slots = useRef({
    keys: new Compartment(),
    language: new Compartment(),
    readOnly: new Compartment(),
  }).current;
  // The editor keeps the callbacks from its creation. These effect events let them reach the props
  // of the latest render.
  const onSave = useEffectEvent(() => props.onSave?.());
  const onDirty = useEffectEvent((isDirty: boolean) => props.onDirtyChange?.(isDirty));
  const onCursor = useEffectEvent((caret: Caret) => props.onCursor?.(caret));
  /** Returns the handlers of the latest render. */
  const handlers = useEffectEvent(() => props.review?.handlers);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the editor is only created once, otherwise it would lose its history, cursor and position.
  useEffect(() => {
    const save = () => onSave();
    // Split the text here, because the editor itself would also break lines at carriage returns.
    const doc = Text.of(initialText.split("\n"));
    // Clamps the line, because doc.line throws outside of the text. In a text of 20 lines, 0
    // becomes 1 and 500 becomes 20.
    const caret = doc.line(Math.max(1, Math.min(props.findLine?.() ?? 1, doc.lines))).from;
    const editor = new EditorView({
      parent: frame.current ?? undefined,
      scrollTo: EditorView.scrollIntoView(caret, { y: "center" }),
      state: EditorState.create({
        doc,
        selection: { anchor: caret },
        extensions: [
          slots.keys.of([]),
          EditorView.contentAttributes.of({ "aria-label": label }),
          editingAids(save),
          slots.language.of([]),
          slots.readOnly.of(readOnlyExtensions(readOnly)),
          focusEditorTheme,
          claudeChangeMarks,
          review
            ? reviewCommentExtension({
                onComment: (view) => handlers()?.onComment(view),
                onEdit: (id) => handlers()?.onEdit(id),
                onDelete: (id) => handlers()?.onDelete(id),
                ...(review.handlers.onApply && { onApply: (id: string) => handlers()?.onApply?.(id) }),
              })
            : [],
          EditorView.updateListener.of(({ docChanged, selectionSet, state }) => {
            // The controller is declared further down, which works because the listener only runs
            // on updates, after both exist. It compares the text with the saved one here, so the
            // dirty state follows typing, undo and outside changes alike.
            if (docChanged) controller.noteEdit();
            if (docChanged || selectionSet) onCursor(caretOf(state));
          }),
        ],
      }),
    });
    const controller = new EditorController(editor, (isDirty) => onDirty(isDirty));
    view.current = editor;
    if (editorRef) editorRef.current = controller;
    const forgetSave = registerEditorSave(editor, save);
    return () => {
      forgetSave();
      // Clears the ref only if it still holds this controller, because another editor may have put
      // its own there in the meantime.
      if (editorRef?.current === controller) editorRef.current = null;
      view.current = null;
      editor.destroy();
    };
  }, []);

  useEffect(() => {
    // Loading takes time. If the keys change from A to B and A arrives last, this flag keeps A
    // from replacing B. A failed load leaves the current bindings in place.
    let isWanted = true;
    loadEditorKeymap(keys).then(
      (bindings) => isWanted && view.current?.dispatch({ effects: slots.keys.reconfigure(bindings) }),
      (error: unknown) => console.warn(`Plenara: could not load the ${keys} key bindings`, error),
    );
    return () => {
      isWanted = false;
    };
  }, [keys, slots]);

  useEffect(() => {
    let isWanted = true;
    const support = languageByName(language);
    // Without a known language, the slot is emptied at once. Otherwise the previous grammar stays
    // until the new one has loaded.
    if (!support) view.current?.dispatch({ effects: slots.language.reconfigure([]) });
    support?.load().then(
      (loaded) => isWanted && view.current?.dispatch({ effects: slots.language.reconfigure(loaded) }),
      (error: unknown) => console.warn(`Plenara: could not load the ${support.name} grammar`, error),
    );
    return () => {
      isWanted = false;
    };
  }, [language, slots]);

  useEffect(() => {
    view.current?.dispatch({ effects: slots.readOnly.reconfigure(readOnlyExtensions(readOnly)) });
  }, [readOnly, slots]);

  const comments = review?.comments ?? NO_COMMENTS;
  // Sends the whole list, also right after creation, because the comment extension starts out
  // empty. An editor made without that extension ignores the effect.
  useEffect(() => {
    if (view.current) setReviewComments(view.current, comments);
  }, [comments]);

  return <div ref={frame} className="min-h-0 min-w-0 flex-1 overflow-hidden" />;
}
