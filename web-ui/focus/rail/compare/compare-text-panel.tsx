/*
 * Compares two texts that the user types or takes from the editor's selection, the open file or a
 * clip. The panel owns both texts and passes each to an input with its setter, so whichever source
 * is used, the new text replaces that side. The differences appear once both sides are filled and
 * differ. Nothing here is written back to the editor or the clips.
 */
import type { FocusClip, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { Textarea } from "../../../kit/input.js";
import { showToast } from "../../../kit/toast-store.js";
import { SECRET } from "../../../shell/kept-texts.js";
import { useTypedText } from "../../../shell/unsent-text.js";
import { CompareView } from "../../editor/compare-view.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { takeSelection } from "../from-editor.js";
import { clipTitle } from "../notes/note-rules.js";

interface CompareTextPanelProps {
  session: FocusSession;
  editor: EditorAccess;
}

export function CompareTextPanel({ session, editor }: CompareTextPanelProps) {
  // The session's id is part of both keys, so two sessions don't share their texts. "left" and
  // "right" keep the sides apart.
  const [left, setLeft] = useTypedText(`compare left ${session.id}${SECRET}`, "");
  const [right, setRight] = useTypedText(`compare right ${session.id}${SECRET}`, "");
  const { clips } = session;
  // Tests for exactly empty, without trimming: a side with a single space counts as filled,
  // because white space can be a difference.
  const isFilled = left !== "" && right !== "";
  return (
    <div className="flex min-h-full flex-col gap-3 p-3">
      <CompareSideInput label="Left" value={left} onChange={setLeft} editor={editor} clips={clips} />
      <CompareSideInput label="Right" value={right} onChange={setRight} editor={editor} clips={clips} />
      {!isFilled && <p className="text-muted">Fill both sides to see their differences.</p>}
      {isFilled && left === right && <p className="text-muted">The two texts are the same.</p>}
      {isFilled && left !== right && (
        <section
          aria-label="Differences"
          className="flex h-80 flex-1 flex-col overflow-hidden rounded-control border border-hairline"
        >
          <CompareView original={left} modified={right} language={null} />
        </section>
      )}
    </div>
  );
}

interface CompareSideInputProps {
  label: string;
  value: string;
  onChange: (text: string) => void;
  editor: EditorAccess;
  clips: readonly FocusClip[];
}

/**
 * Keeps no text of its own. If nothing is selected, `takeSelection` tells the user and returns
 * null, and `?? value` then puts the present text back, so a failed attempt doesn't clear the
 * side.
 */
function CompareSideInput({ label, value, onChange, editor, clips }: CompareSideInputProps) {
  const takeFile = () => {
    const view = editor.view();
    // Reads the editor's document and not the file on disk, so edits that aren't saved yet are
    // included.
    if (view) onChange(view.state.doc.toString());
    else showToast("Open a file first", "info");
  };
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex items-center gap-1.5">
        <span className="mr-auto text-label font-medium text-muted">{label}</span>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          onClick={() => onChange(takeSelection(editor) ?? value)}
        >
          Selection
        </Button>
        <Button type="button" variant="ghost" size="sm" onClick={takeFile}>
          File
        </Button>
        {clips.length > 0 && (
          <select
            aria-label={`${label} from a clip`}
            value=""
            onChange={({ target }) => {
              // The select's value is fixed to the empty option, so it returns to "Clip…" after a
              // choice, and the same clip can be taken again later.
              const clip = clips.find(({ id }) => id === target.value);
              if (clip) onChange(clip.text);
            }}
            className="h-7 w-24 rounded-control border border-hairline bg-surface-1 px-1 text-label"
          >
            <option value="">Clip…</option>
            {clips.map((clip) => (
              <option key={clip.id} value={clip.id}>
                {clipTitle(clip) || "(empty)"}
              </option>
            ))}
          </select>
        )}
      </div>
      <Textarea
        rows={4}
        aria-label={label}
        spellCheck={false}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        className="font-mono text-label"
      />
    </div>
  );
}
