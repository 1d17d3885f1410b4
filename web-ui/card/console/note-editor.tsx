import { defaultKeymap, history, historyKeymap, insertNewline } from "@codemirror/commands";
import { EditorState } from "@codemirror/state";
import { EditorView, keymap, placeholder } from "@codemirror/view";
import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useRef } from "react";
import { MAX_HEIGHT_PX } from "./composer-height.js";
import { notePreview } from "./note-preview.js";

export const MAX_NOTE_CHARS = 20_000;

export interface NoteEditorHandle {
  focus: () => void;
}

interface NoteEditorProps {
  ref?: Ref<NoteEditorHandle>;
  label: string;
  text: string;
  onChange: (text: string) => void;
  /** Called when the user presses Enter. */
  onSubmit: (text: string) => void;
  /** Called when the user presses Escape. If it is missing, the key is passed on to the elements around the editor. */
  onCancel?: () => void;
  placeholder?: string;
  minHeight?: number;
  /**
   * Puts the focus into the editor, with the caret at this point of the window or at the end. If it is missing, the
   * editor doesn't take the focus.
   */
  caret?: { x: number; y: number } | "end";
}

const theme = EditorView.theme({
  "&": { fontSize: "0.8125rem" },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": {
    fontFamily: "inherit",
    lineHeight: "1.21875rem",
    maxHeight: `${MAX_HEIGHT_PX}px`,
    overflow: "auto",
  },
  ".cm-content": { padding: "6px 8px", minHeight: "var(--min-height)", caretColor: "var(--text-color-ink)" },
  ".cm-line": { padding: "0" },
  ".cm-placeholder": { color: "var(--text-color-faint)" },
});

/**
 * A text field that shows its Markdown formatted. The caller keeps the text, and passes it in again after each change.
 */
export function NoteEditor(props: NoteEditorProps) {
  const { ref, label, text, minHeight = 0, caret } = props;
  const frame = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView>(null);
  const onChange = useEffectEvent((changed: string) => props.onChange(changed));
  const onSubmit = useEffectEvent((submitted: string) => props.onSubmit(submitted));
  const onCancel = useEffectEvent(() => {
    props.onCancel?.();
    return props.onCancel !== undefined;
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: the editor is only created once, otherwise it would lose its cursor and history.
  useEffect(() => {
    const submit = ({ state }: EditorView) => {
      onSubmit(state.doc.toString());
      return true;
    };
    const editor = new EditorView({
      parent: frame.current ?? undefined,
      state: EditorState.create({
        doc: text,
        extensions: [
          keymap.of([
            { key: "Enter", run: submit, shift: insertNewline },
            { key: "Escape", run: onCancel },
            ...defaultKeymap,
            ...historyKeymap,
          ]),
          history(),
          notePreview,
          theme,
          EditorView.lineWrapping,
          EditorState.changeFilter.of(({ newDoc }) => newDoc.length <= MAX_NOTE_CHARS),
          EditorView.contentAttributes.of({ "aria-label": label, spellcheck: "true" }),
          placeholder(props.placeholder ?? ""),
          EditorView.updateListener.of(({ docChanged, state }) => {
            if (docChanged) onChange(state.doc.toString());
          }),
        ],
      }),
    });
    view.current = editor;
    if (caret) {
      const at = caret === "end" ? null : editor.posAtCoords(caret);
      editor.dispatch({ selection: { anchor: at ?? editor.state.doc.length }, scrollIntoView: true });
      editor.focus();
    }
    return () => {
      view.current = null;
      editor.destroy();
    };
  }, []);

  // A layout effect, because it must run before the next key press. Otherwise it would undo what the user has typed
  // since.
  useLayoutEffect(() => {
    const { state } = view.current ?? {};
    if (!state || state.doc.toString() === text) return;
    view.current?.dispatch({ changes: { from: 0, to: state.doc.length, insert: text } });
  }, [text]);

  useLayoutEffect(() => {
    frame.current?.style.setProperty("--min-height", `${minHeight}px`);
  }, [minHeight]);

  useImperativeHandle(ref, () => ({ focus: () => view.current?.focus() }), []);
  return (
    <div
      ref={frame}
      className="rounded-control border border-hairline-strong bg-field transition-colors focus-within:border-accent"
    />
  );
}
