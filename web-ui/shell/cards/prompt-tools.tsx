/*
 * Draws the buttons and messages around a prompt: enhancing and reverting the text, the cover for
 * dragged files and the state of an upload. The components keep no state and call no server. The
 * caller passes in what is under way, and learns of clicks through the callbacks.
 */
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Spinner } from "../../kit/loading.js";

/* The controls around a card's prompt, in the form for new cards and on the card's own screen. */

interface PromptToolsProps {
  isEnhancing: boolean;
  /**
   * Separate from `isEnhancing`: the button is disabled if the caller forbids it or while the text
   * is being enhanced.
   */
  canEnhance: boolean;
  /** Says what happens to the enhanced text. Shown in the button's tooltip. */
  enhanceNote: string;
  onEnhance: () => void;
  /** Missing if there is no earlier text to restore. */
  onRevert?: () => void;
}

/**
 * Only the Enhance button is disabled during the enhancement. Revert can be clicked whenever the
 * caller passes `onRevert`.
 */
export function PromptTools(props: PromptToolsProps) {
  const { isEnhancing, canEnhance, enhanceNote, onEnhance, onRevert } = props;
  return (
    <div className="-mr-2.5 ml-auto flex items-center gap-1">
      {onRevert && (
        <Button type="button" variant="ghost" size="sm" onClick={onRevert}>
          Revert
        </Button>
      )}
      <Button
        type="button"
        variant="ghost"
        size="sm"
        title={`Enhance this prompt: adds acceptance criteria, testing instructions, and structure. ${enhanceNote}`}
        disabled={isEnhancing || !canEnhance}
        onClick={onEnhance}
      >
        {isEnhancing ? <Spinner /> : <Icon name="sparkles" />}
        {isEnhancing ? "Enhancing…" : "Enhance"}
      </Button>
    </div>
  );
}

export function EnhanceFailure({ message }: { message: string }) {
  return <Failure className="text-label">{`Enhance failed: ${message}`}</Failure>;
}

/** Covers the prompt while the user drags files over it. */
export function FileDropCover() {
  // `pointer-events-none` lets drag events through to the element below. Otherwise the cover would
  // become the drag's target as soon as it appears, and that element would get a `dragleave`. The
  // cover fills its nearest positioned ancestor.
  return (
    <div className="pointer-events-none absolute inset-0 flex flex-col items-center justify-center gap-1 rounded-control border border-dashed border-accent bg-surface-2">
      <p className="font-medium">Drop file to attach</p>
      <p className="text-label text-muted">Images · PDFs · Docs · ZIPs · up to 50 MB</p>
    </div>
  );
}

/**
 * Screen readers announce an `output` element politely, whereas `UploadFailure` interrupts with
 * its "alert" role.
 */
export function UploadProgress({ name, isDone }: { name: string; isDone: boolean }) {
  return (
    <output className="flex min-w-0 items-center gap-2 text-label text-muted">
      {isDone ? <Icon name="check" className="text-running" /> : <Spinner />}
      <span className="min-w-0 truncate">{isDone ? ` Attached ${name}` : `Uploading ${name}…`}</span>
    </output>
  );
}

export function UploadFailure({ sentence, onDismiss }: { sentence: string; onDismiss: () => void }) {
  return (
    <p role="alert" className="flex items-center gap-1 text-label text-blocked">
      <span className="min-w-0 wrap-anywhere">{sentence}</span>
      <IconButton label="Dismiss" size="xs" onClick={onDismiss}>
        <Icon name="close" />
      </IconButton>
    </p>
  );
}
