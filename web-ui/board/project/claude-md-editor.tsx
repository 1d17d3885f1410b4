/*
 * Shows a dialog in which the user reads, writes or lets Claude draft a project's CLAUDE.md.
 * ClaudeMdEditor calls useClaudeMd once and hands the whole result down as `file`, so the footer,
 * FileBody and FileText all work on the same draft. FileBody chooses the view from `state`, and
 * FileText is the one with the text field. Typing, enhancing and reverting change only the draft;
 * the Save button is what writes it.
 */
import type { ReactNode } from "react";
import { Button } from "../../kit/button.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Icon } from "../../kit/icon.js";
import { Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { type ClaudeMd, useClaudeMd } from "./use-claude-md.js";

export interface ClaudeMdEditorProps {
  /**
   * Selects both the CLAUDE.md to read and the unsaved draft that belongs to it.
   */
  slug: string;
  onClose: () => void;
}

/** Edits the instructions that every agent of the project reads first. */
export function ClaudeMdEditor({ slug, onClose }: ClaudeMdEditorProps) {
  // Must stay the only call in this dialog. A second call in a child would have its own save
  // mutation, and its `isSaving` would not follow the Save button here.
  const file = useClaudeMd(slug);
  const { path, state, draft, isSaving } = file;
  // The footer exists only while there is text to edit. Save needs a changed draft and is disabled
  // during a write, so a second click can't start another one.
  return (
    <Modal
      open
      closesBeside
      size="xl"
      // Stays open while it saves, so that the user can try again if that fails.
      isBusy={isSaving}
      className="h-[80vh] max-w-[56rem]!"
      title={
        <>
          CLAUDE.md
          {path && (
            <span className="block font-mono text-label font-normal text-faint wrap-anywhere">{path}</span>
          )}
        </>
      }
      onClose={onClose}
      footer={
        state === "shown" && (
          <>
            <UnsavedMark draft={draft} />
            <Button type="button" variant="ghost" disabled={isSaving} onClick={onClose}>
              Cancel
            </Button>
            <Button
              type="button"
              variant="primary"
              disabled={!draft.isChanged || isSaving}
              onClick={file.save}
            >
              {isSaving ? "Saving..." : "Save"}
            </Button>
          </>
        )
      }
    >
      <FileBody file={file} />
    </Modal>
  );
}

function FileBody({ file }: { file: ClaudeMd }) {
  const { state, failure, isEnhancing, startBlank, enhance } = file;
  switch (state) {
    // Only reached without a draft text. An unsaved draft is shown at once, even while the stored
    // text is still being read.
    case "loading":
      return <Middle>Loading...</Middle>;
    // Needs no retry button, because the hook reads again every 3 seconds for as long as the query
    // is in error.
    case "unreadable":
      return (
        <Middle>
          <p role="alert" className="max-w-prose text-center text-ink wrap-anywhere">
            {failure}
          </p>
        </Middle>
      );
    // The read succeeded but found no content. "Create blank" sets the draft to an empty text,
    // which is not null and so leads to the editor. "Draft with AI" is the same `enhance` as in
    // the editor, started from an empty text. Once its answer is taken, "Revert" leads to an empty
    // editor and not back to this view.
    case "missing":
      return (
        <Middle>
          <p>No CLAUDE.md found</p>
          <div className="flex flex-wrap justify-center gap-2">
            <Button type="button" variant="primary" onClick={startBlank}>
              Create blank
            </Button>
            <Button
              type="button"
              title="Let Claude write a first CLAUDE.md"
              disabled={isEnhancing}
              onClick={enhance}
            >
              {isEnhancing ? <Spinner /> : <Icon name="sparkles" />}
              {isEnhancing ? "Drafting..." : "Draft with AI"}
            </Button>
          </div>
        </Middle>
      );
    // Also covers a CLAUDE.md that exists but is empty, since only null counts as missing.
    case "shown":
      return <FileText file={file} />;
  }
}

function Middle({ children }: { children: ReactNode }) {
  return <div className="flex h-full flex-col items-center justify-center gap-4 text-muted">{children}</div>;
}

/**
 * Leaves the text field editable while Claude works; only the button is disabled. `isNew` means
 * that nothing is stored yet, and then the field takes the focus so that the user can type
 * straight away.
 */
function FileText({ file }: { file: ClaudeMd }) {
  const { text, isNew, isEnhancing } = file;
  // Counts one more than the line breaks: an empty text has 1 line, and "a\nb\n" has 3.
  const lines = text.split("\n").length;
  return (
    <div className="flex h-full flex-col gap-2">
      <div className="flex min-h-7 items-center gap-2">
        <span className="digits mr-auto text-label text-faint">{`${text.length} chars · ${lines} lines`}</span>
        {file.canRevert && (
          <Button
            type="button"
            variant="ghost"
            size="sm"
            title="Restore the content from before the enhance"
            onClick={file.revert}
          >
            Revert
          </Button>
        )}
        <Button
          type="button"
          size="sm"
          title="Polish this CLAUDE.md via Claude — preserves every fact, restructures and tightens"
          disabled={isEnhancing}
          onClick={file.enhance}
        >
          {isEnhancing ? <Spinner /> : <Icon name="sparkles" />}
          {isEnhancing ? "Enhancing..." : "Enhance"}
        </Button>
      </div>
      <Textarea
        autoFocus={isNew}
        aria-label="CLAUDE.md"
        spellCheck={false}
        value={text}
        onChange={(event) => file.type(event.target.value)}
        className="min-h-0! flex-1 resize-none! font-mono text-label!"
      />
    </div>
  );
}
