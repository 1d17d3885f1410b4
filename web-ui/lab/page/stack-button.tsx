/*
 * Shows a button with the size of a Lab's technology list and, while open, a floating form for
 * editing that list as plain text. The list travels as a single string from the button to the
 * form, which edits a draft kept under the Lab's id. Saving goes from the draft through the Lab's
 * request to the server, then refreshes the list of blueprints and closes the panel. The form is
 * mounted only while the panel is open.
 */
import { useRef, useState } from "react";
import { MAX_STACK_CHARACTERS } from "../../../common/lab/limits.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Textarea } from "../../kit/input.js";
import { returnFocus } from "../../kit/layer.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { pageCache } from "../../shell/page-cache.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";

/** Unsaved text, by the id of its Lab. */
const drafts = new DraftKind<{ stack: string }>("lab-stack");

/** Opens the list of technologies that the system is built with, one per line. */
export function StackButton({ lab, stack }: { lab: OpenBlueprint; stack: string }) {
  const [isOpen, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  // Blank lines don't count: "Go\n\nReact\n" splits into four pieces, of which two have text, so
  // the badge shows 2. An empty stack gives 0, which hides the badge.
  const count = stack.split("\n").filter((line) => line.trim()).length;
  return (
    <>
      <Button
        ref={button}
        type="button"
        variant="ghost"
        size="sm"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        Stack
        {count > 0 && <span className="digits text-faint">{count}</span>}
      </Button>
      {isOpen && (
        <FloatingPanel
          role="dialog"
          aria-label="Tech stack"
          trigger={button}
          align="right"
          holdsTab
          onClose={() => setOpen(false)}
          className="w-80"
        >
          <StackForm
            lab={lab}
            stack={stack}
            onClose={() => {
              // Removing a focused element leaves the focus on the page body, so hand it back to
              // the button before the form goes away.
              returnFocus(button);
              setOpen(false);
            }}
          />
        </FloatingPanel>
      )}
    </>
  );
}

interface StackFormProps {
  lab: OpenBlueprint;
  stack: string;
  onClose: () => void;
}

function StackForm({ lab, stack, onClose }: StackFormProps) {
  const draft = useDraft(drafts, lab.id, { stack });
  const [isBusy, setBusy] = useState(false);
  const isShown = useIsShown();
  const save = async () => {
    setBusy(true);
    try {
      // Falls back to the `stack` prop only if the draft passes no text. An empty string isn't
      // undefined, so clearing the field does send an empty list.
      await draft.save(({ stack: next = stack }, began) =>
        lab.request(
          () => server.blueprint.setStack.mutate({ blueprintId: lab.id, stack: next, began: began.stack }),
          (record) => record,
        ),
      );
      // Not awaited, so the form closes without waiting for the list to be read again.
      void pageCache.blueprint.listAll.invalidate();
      // The user may have left during the save. Closing would then move the focus for a page that
      // is no longer shown.
      if (isShown()) onClose();
    } catch (error) {
      // The form stays open after a failure, with the text still in it, so the user can press Save
      // again.
      showToast(errorSentence(error), "error");
    }
    setBusy(false);
  };
  return (
    <div className="flex flex-col gap-2 p-2">
      <Textarea
        autoFocus
        rows={6}
        maxLength={MAX_STACK_CHARACTERS}
        value={draft.value.stack}
        aria-label="Tech stack"
        aria-describedby="stack-hint"
        onChange={(event) => draft.change({ stack: event.target.value })}
      />
      <div className="flex flex-wrap items-center gap-2 empty:hidden">
        <UnsavedMark draft={draft} />
      </div>
      <div className="flex items-end justify-between gap-3">
        <p id="stack-hint" className="text-label text-muted">
          One item per line, for example: Python 3.15 with uv
        </p>
        <Button type="button" variant="primary" size="sm" disabled={isBusy} onClick={() => void save()}>
          {isBusy ? "Saving…" : "Save"}
        </Button>
      </div>
    </div>
  );
}
