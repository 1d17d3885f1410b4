/*
 * Shows a session's clips as a list with a preview card, and lets the user add, pin, delete or
 * reuse them. `useHoverCard` holds the id of the open row, and the panel looks up the clip for it
 * to fill the card. Pinning, adding and deleting go to the server, whose returned session is
 * passed to `keepSession`, and the new `session` prop then redraws the list. A clip can also
 * become a note directly, or a saved prompt by way of an editor.
 */
import { useState } from "react";
import { type FocusClip, type FocusSession, MAX_CLIPS } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { CopyButton } from "../../../kit/copy-button.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Input, Textarea } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { onePress } from "../../../kit/one-press.js";
import { rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { dayText, dayTimeText } from "../../../shell/dates.js";
import { dropUnsentTexts, useTypedText } from "../../../shell/unsent-text.js";
import { keepSession } from "../../session/session-cache.js";
import { HoverCard, useHoverCard, WrittenText } from "../hover-card.js";
import { clipTitle, orderedClips } from "../notes/note-rules.js";
import { SavedPromptEditor } from "../prompts/saved-prompt-editor.js";
import { RailList, RailRow } from "../rail-row.js";

const EMPTY = "Copy anything in this session, or select text in a terminal: it lands here.";

export function ClipsPanel({ session }: { session: FocusSession }) {
  const { id: sessionId, clips } = session;
  const [isAdding, setAdding] = useState(false);
  // Holds the clip itself and not its id, so the prompt editor keeps its content after the card
  // has closed or the clip has been deleted.
  const [toPrompt, setToPrompt] = useState<FocusClip | null>(null);
  const card = useHoverCard();
  const pin = useAction(rpc.focus.updateClip, { onDone: keepSession });
  const remove = useAction(rpc.focus.deleteClip, { onDone: keepSession });
  const addNote = useAction(rpc.focus.addNote, {
    onDone: (saved) => {
      keepSession(saved);
      showToast("Added to notes", "success");
    },
  });
  // Looked up on every render, so the card shows the clip's current content and disappears when
  // the clip is gone, even if nobody closed it. With no open row the id is null and nothing is
  // found.
  const previewed = clips.find(({ id }) => id === card.openId);
  return (
    <>
      <div className="flex items-center gap-2 border-b border-hairline p-3">
        <span className="digits mr-auto text-label text-muted">
          {clips.length}/{MAX_CLIPS}
        </span>
        <Button type="button" size="sm" onClick={() => setAdding(true)}>
          New clip
        </Button>
      </div>
      <RailList empty={clips.length === 0 && EMPTY}>
        {orderedClips(clips).map((clip) => {
          const { id: clipId, pinned } = clip;
          // One button for two places: a pinned clip shows it as the row's mark, an unpinned one
          // among the row's actions. It sends the opposite of the current state.
          const pinButton = (
            <IconButton
              label={pinned ? "Unpin" : "Pin to top"}
              size="sm"
              className={pinned ? "text-accent!" : undefined}
              onClick={() => pin.run({ sessionId, clipId, patch: { pinned: !pinned } })}
            >
              <Icon name="pin" />
            </IconButton>
          );
          return (
            <RailRow
              key={clipId}
              main={card.rowProps(clipId)}
              actions={
                <>
                  <IconButton
                    label="Delete clip"
                    size="sm"
                    onClick={onePress(() => remove.run({ sessionId, clipId }))}
                  >
                    <Icon name="trash" />
                  </IconButton>
                  {!pinned && pinButton}
                </>
              }
              mark={pinned && pinButton}
            >
              <span className="block truncate font-medium">{clipTitle(clip)}</span>
              <span className="block text-label text-faint">{dayText(clip.createdAt)}</span>
            </RailRow>
          );
        })}
      </RailList>
      {previewed && (
        <ClipPreview
          key={previewed.id}
          clip={previewed}
          isHeld={card.isHeld}
          onClose={() => card.close(previewed.id)}
          {...card.card}
          onInject={() => setToPrompt(previewed)}
          onAddNote={() =>
            addNote.run({ sessionId, title: clipTitle(previewed), text: previewed.text, kind: "text" })
          }
          onDelete={() => remove.run({ sessionId, clipId: previewed.id })}
        />
      )}
      {toPrompt && (
        <SavedPromptEditor
          session={session}
          initial={{ id: toPrompt.id, name: clipTitle(toPrompt), body: toPrompt.text }}
          onClose={() => setToPrompt(null)}
        />
      )}
      {isAdding && <NewClipDialog sessionId={sessionId} onClose={() => setAdding(false)} />}
    </>
  );
}

interface ClipPreviewProps {
  clip: FocusClip;
  /**
   * Whether the card holds the focus and stays open when the pointer leaves it.
   */
  isHeld: boolean;
  onClose: () => void;
  /**
   * Cancels the pending close. Leaving the row starts a delay of 160 ms, and this is what lets the
   * pointer move from the row into the card.
   */
  onMouseEnter: () => void;
  onMouseLeave: () => void;
  onInject: () => void;
  onAddNote: () => void;
  onDelete: () => void;
}

/**
 * `card` collects the remaining props, which are `isHeld`, `onClose` and the two pointer handlers,
 * and passes them on to `HoverCard`. A prop added to the interface ends up there too unless it is
 * named here.
 */
function ClipPreview({ clip, onInject, onAddNote, onDelete, ...card }: ClipPreviewProps) {
  // Returns a click handler that closes the card before it does the work, so that the card isn't
  // left over the prompt editor or showing a clip that is being deleted. Adding a note doesn't use
  // it, and the card stays open.
  const closeThen = (work: () => void) => () => {
    card.onClose();
    work();
  };
  return (
    <HoverCard
      {...card}
      rowId={clip.id}
      title={clipTitle(clip)}
      subtitle={dayTimeText(clip.createdAt)}
      footer={
        <>
          <CopyButton text={clip.text} label="Copy" size="sm" />
          <Button type="button" variant="ghost" size="sm" onClick={closeThen(onInject)}>
            → Saved prompt
          </Button>
          <Button type="button" variant="ghost" size="sm" onClick={onAddNote}>
            → Note
          </Button>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            className="ml-auto text-blocked!"
            onClick={closeThen(onDelete)}
          >
            Delete
          </Button>
        </>
      }
    >
      <WrittenText>{clip.text}</WrittenText>
    </HoverCard>
  );
}

/**
 * Clips added here are pinned from the start. The dialog closes through the callback given to
 * `run`, and typed text is dropped only in `onDone`, so closing the dialog early doesn't discard
 * it.
 */
function NewClipDialog({ sessionId, onClose }: { sessionId: string; onClose: () => void }) {
  // The common start of both fields' keys, with a space at its end: `focus 42 clip label` and
  // `focus 42 clip text` for a session 42. `dropUnsentTexts` gets this start and not the single
  // keys, so another field's key should begin with it too.
  const textKey = `focus ${sessionId} clip `;
  const [label, setLabel] = useTypedText(`${textKey}label`, "");
  // Trimmed only to decide whether the button is enabled. The clip is sent as typed, so
  // indentation and line ends are kept.
  const [text, setText] = useTypedText(`${textKey}text`, "");
  const add = useAction(rpc.focus.addClip, {
    onDone: (saved) => {
      dropUnsentTexts(textKey);
      keepSession(saved);
    },
  });
  return (
    <Modal
      open
      size="sm"
      title="New clip"
      isBusy={add.isBusy}
      onClose={onClose}
      footer={
        <Button
          type="button"
          variant="primary"
          disabled={add.isBusy || text.trim() === ""}
          onClick={() => add.run({ sessionId, label, text, pinned: true }, onClose)}
        >
          {add.isBusy ? "Saving…" : "Add clip"}
        </Button>
      }
    >
      <div className="flex flex-col gap-3">
        <Input
          autoFocus
          aria-label="Label"
          placeholder="Label (optional)"
          value={label}
          onChange={(event) => setLabel(event.target.value)}
        />
        <Textarea
          rows={6}
          aria-label="Text"
          placeholder="Text…"
          value={text}
          onChange={(event) => setText(event.target.value)}
          className="font-mono"
        />
      </div>
    </Modal>
  );
}
