/*
 * Lets the user run a text transform on typed or selected text and pass the result on. The search
 * text goes through findTransforms on each render, and a click or Enter hands one entry to run,
 * which loads the transform code, awaits it and stores either an output or a failure sentence in
 * outcome. Output then shows the text and offers it to callbacks for the input, the editor and the
 * session, or saves it as a clip. The outcome is kept apart from the input, so editing the input
 * leaves the previous result on screen until another run ends.
 */
import { useRef, useState } from "react";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { CopyButton } from "../../../kit/copy-button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { Input, Textarea } from "../../../kit/input.js";
import { rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { SECRET } from "../../../shell/kept-texts.js";
import { useTypedText } from "../../../shell/unsent-text.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { replaceEditorSelection } from "../../editor/editor-selection.js";
import { keepSession } from "../../session/session-cache.js";
import { takeSelection } from "../from-editor.js";
import { findTransforms, type TransformEntry } from "./transform-list.js";

interface TextToolsPanelProps {
  session: FocusSession;
  running: boolean;
  editor: EditorAccess;
  onSend: (text: string) => void;
}

/**
 * In what run builds, one of output and failure is a string and the other is null. An empty string
 * is a valid output, so compare output with null instead of testing its truthiness.
 */
interface Outcome {
  /** The name of the transform that was run. */
  name: string;
  output: string | null;
  failure: string | null;
}

export function TextToolsPanel({ session, running, editor, onSend }: TextToolsPanelProps) {
  // The key contains the session's id, so the typed text of one session doesn't show up in
  // another.
  const [input, setInput] = useTypedText(`text tools ${session.id}${SECRET}`, "");
  const [search, setSearch] = useState("");
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  // Counts the started runs. It is a ref because a run that is still waiting must see the current
  // number, and a new number needs no render.
  const runs = useRef(0);
  const transforms = findTransforms(search);

  const run = async (transform: TransformEntry | undefined) => {
    // Enter passes transforms[0], which is undefined when the search matches nothing.
    if (!transform) return;
    const { id, name } = transform;
    runs.current += 1;
    // Taken before the first await. If run 1 is still waiting when run 2 starts, the counter is 2,
    // so run 1 later compares 1 with 2 and drops its result. A slow early run therefore can't
    // replace the result of a later one.
    const own = runs.current;
    let next: Outcome;
    try {
      // The import is inside the try, so a module that fails to load is shown as a failure, just
      // like input that the transform refuses.
      const { runTransform } = await import("./run-transform.js");
      next = { name, output: await runTransform(id, input), failure: null };
    } catch (error) {
      next = { name, output: null, failure: errorSentence(error) };
    }
    if (own === runs.current) setOutcome(next);
  };
  return (
    <div className="flex flex-col gap-3 p-3">
      <div className="flex items-center gap-2">
        <span className="mr-auto text-label font-medium text-muted">Input</span>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title="Use the editor's selection as the input"
          onClick={() => setInput(takeSelection(editor) ?? input)}
        >
          From selection
        </Button>
        <Button type="button" variant="ghost" size="sm" disabled={input === ""} onClick={() => setInput("")}>
          Clear
        </Button>
      </div>
      <Textarea
        rows={5}
        aria-label="Text tools input"
        placeholder="Paste text, or take the editor's selection"
        spellCheck={false}
        value={input}
        onChange={(event) => setInput(event.target.value)}
        className="font-mono text-label"
      />
      <Input
        aria-label="Find a transform"
        placeholder="Find a transform: json, b64, sha, case…"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={(event) => event.key === "Enter" && void run(transforms[0])}
      />
      <ul
        aria-label="Transforms"
        className="h-48 shrink-0 overflow-y-auto rounded-control border border-hairline"
      >
        {transforms.length === 0 && <li className="px-3 py-2 text-muted">No transform matches.</li>}
        {transforms.map((transform) => (
          <li key={transform.id}>
            <button
              type="button"
              onClick={() => void run(transform)}
              className="focus-inset flex min-h-7 w-full items-center gap-2 px-3 text-left hover:bg-surface-2"
            >
              <span className="min-w-0 flex-1 truncate">{transform.name}</span>
              <span className="shrink-0 text-label text-faint">{transform.group}</span>
            </button>
          </li>
        ))}
      </ul>
      {outcome && !outcome.failure && <p className="text-label text-muted">Ran {outcome.name}</p>}
      <Failure>{outcome?.failure}</Failure>
      {outcome?.output != null && (
        <Output
          session={session}
          name={outcome.name}
          text={outcome.output}
          onReuse={setInput}
          onReplace={(text) => {
            // Without a replacement the user gets a hint, and the output stays in the panel for
            // another attempt.
            if (!replaceEditorSelection(editor.view(), text)) {
              showToast("Open a file you can edit first", "info");
            }
          }}
          onSend={running && session.runtime === "claude" ? onSend : null}
        />
      )}
    </div>
  );
}

interface OutputProps {
  session: FocusSession;
  name: string;
  text: string;
  onReuse: (text: string) => void;
  onReplace: (text: string) => void;
  /**
   * Null hides the send button. The panel passes a function only while the session is running with
   * the "claude" runtime.
   */
  onSend: ((text: string) => void) | null;
}

function Output({ session, name, text, onReuse, onReplace, onSend }: OutputProps) {
  // The session that the call returns is put in the session cache before the toast appears.
  const save = useAction(rpc.focus.addClip, {
    onDone: (saved) => {
      keepSession(saved);
      showToast("Saved as a clip", "success");
    },
  });
  return (
    <>
      <Textarea
        readOnly
        rows={6}
        aria-label="Text tools output"
        value={text}
        className="font-mono text-label"
      />
      <div className="flex flex-wrap gap-1.5">
        <CopyButton text={text} label="Copy" size="sm" />
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title="Put the output in place of the editor's selection"
          onClick={() => onReplace(text)}
        >
          Replace selection
        </Button>
        <Button type="button" variant="ghost" size="sm" onClick={() => onReuse(text)}>
          Use as input
        </Button>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={text === "" || save.isBusy}
          onClick={() => save.run({ sessionId: session.id, label: name, text, pinned: true })}
        >
          Save as clip
        </Button>
        {onSend && (
          <Button type="button" variant="ghost" size="sm" disabled={text === ""} onClick={() => onSend(text)}>
            Send to Claude
          </Button>
        )}
      </div>
    </>
  );
}
