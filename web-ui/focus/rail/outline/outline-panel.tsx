/*
 * Lists the declarations and headings of the editor's active file and jumps to a line when its row
 * is clicked. `useOutline` looks at the editor at a fixed interval and extracts the outline again
 * if the file, the text or the syntax tree has changed, or if the last result wasn't final. The
 * panel filters and draws the entries that were stored last.
 */
import { syntaxTree } from "@codemirror/language";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { classNames } from "../../../kit/class-names.js";
import { Input } from "../../../kit/input.js";
import { RowsInSight } from "../../../kit/rows-in-sight.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { extractOutline, isParsed, type OutlineEntry } from "./extract-outline.js";

/**
 * Also decides when typing counts as paused: the parser gets extra time only if the text is the
 * same as at the check before.
 */
const CHECK_EVERY_MS = 700;

/**
 * Kinds that are missing here, such as "impl" and "namespace", are drawn as a bullet in a muted
 * color.
 */
const glyphs: Record<string, readonly [glyph: string, color: string]> = {
  class: ["C", "text-warn"],
  interface: ["I", "text-running"],
  trait: ["T", "text-running"],
  enum: ["E", "text-warn"],
  struct: ["S", "text-warn"],
  type: ["T", "text-done"],
  method: ["m", "text-review"],
  function: ["ƒ", "text-accent"],
  heading: ["#", "text-muted"],
};

interface Shown {
  /**
   * Null if the editor has no view. The panel then asks the user to open a file.
   */
  file: string | null;
  entries: readonly OutlineEntry[];
}

/** The classes, functions and headings of the open file. */
export function OutlinePanel({ editor }: { editor: EditorAccess }) {
  const { file, entries } = useOutline(editor);
  const [filter, setFilter] = useState("");
  if (file === null) {
    return <p className="px-3 py-4 text-muted">Open a file to see its classes and functions.</p>;
  }
  // An empty filter is part of every name, so it keeps all rows. Rows that match keep their depth,
  // even if the entries around them are filtered out.
  const wanted = filter.toLowerCase();
  return (
    <>
      <div className="flex shrink-0 flex-col gap-2 border-b border-hairline p-3">
        <p title={file} className="truncate font-mono text-label text-muted">
          {file}
        </p>
        {entries.length > 0 && (
          <Input
            aria-label="Filter the outline"
            placeholder="Filter"
            value={filter}
            onChange={(event) => setFilter(event.target.value)}
          />
        )}
      </div>
      {entries.length === 0 && (
        <p className="px-3 py-4 text-muted">No classes, functions or headings found.</p>
      )}
      <RowsInSight
        role="group"
        aria-label="Outline"
        rows={entries.filter(({ name }) => name.toLowerCase().includes(wanted))}
        keyOf={({ name, kind, line }) => `${line} ${kind} ${name}`}
        heightRem={1.75}
        draw={({ name, kind, line, depth }, isHeld) => {
          const [glyph, color] = glyphs[kind] ?? ["•", "text-muted"];
          return (
            <button
              type="button"
              data-row=""
              tabIndex={isHeld ? 0 : -1}
              title={`${kind} ${name}, line ${line}`}
              style={{ paddingLeft: `${0.5 + depth * 0.9}rem` }}
              onClick={() => editor.openAt(file, line)}
              className="focus-inset flex h-full w-full items-center gap-2 pr-3 text-left hover:bg-surface-2"
            >
              <span aria-hidden="true" className={classNames("w-4 text-center font-mono font-bold", color)}>
                {glyph}
              </span>
              <span className="min-w-0 flex-1 truncate">{name}</span>
              <span className="digits text-label text-faint">{line}</span>
            </button>
          );
        }}
      />
    </>
  );
}

function useOutline(editor: EditorAccess): Shown {
  const [shown, setShown] = useState<Shown>({ file: null, entries: [] });
  // What the last check saw. It is a ref because a change to it must not cause a render.
  const last = useRef<{ file: unknown; doc: unknown; tree: unknown; isDone: boolean }>(null);
  // As an effect event, it sees the current `editor`, although the effect below sets up its timer
  // only once.
  const check = useEffectEvent(() => {
    const view = editor.view();
    const file = view ? editor.activeFile() : null;
    const doc = view?.state.doc;
    const tree = view && syntaxTree(view.state);
    const before = last.current;
    // While the user is typing, use what has been parsed so far, because the parser would delay the keystrokes.
    const isSettled = before === null || before.doc === doc;
    // An edit gives CodeMirror a new document object, so comparing identities is enough. The tree
    // is compared too, because parsing can progress without an edit.
    if (before?.file === file && before.doc === doc && before.tree === tree && before.isDone) return;
    setShown({ file, entries: view ? extractOutline(view.state, isSettled) : [] });
    // A check right after a keystroke finds another document and stores false here. The next one,
    // 700 ms later, therefore extracts again even if nothing else has changed, this time with
    // extra time for the parser.
    const isDone = isSettled && (!view || isParsed(view.state));
    last.current = { file, doc, tree: view && syntaxTree(view.state), isDone };
  });
  useEffect(() => {
    // Without this first call, the panel would ask for a file until the timer fires.
    check();
    const timer = setInterval(() => check(), CHECK_EVERY_MS);
    return () => clearInterval(timer);
  }, []);
  return shown;
}
