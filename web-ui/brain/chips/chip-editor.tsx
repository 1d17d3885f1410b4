/*
 * Shows one chip in a dialog where it is written, sampled and submitted, with a ChipEditing object
 * holding the state. The dialog gets that object for its target, tells it to open, and closes once
 * the state says the chip was submitted. The form and the footer each subscribe to the same object
 * and send the user's actions to its methods, so they need no callbacks between them. The footer
 * works out from the state which actions are available and which trouble to show. While a sample
 * is awaited, a timer tells the editing to follow it.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { confirmDiscard } from "../../kit/forms/drafts.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { useKeptState } from "../../shell/kept-state.js";
import { chipProblem } from "./chip-check.js";
import type { ChipEditing } from "./chip-editing.js";
import { ChipFiles } from "./chip-files.js";
import {
  type EditorState,
  idOf,
  isSampleReady,
  isUnsaved,
  remedyFor,
  savedOf,
  untouchedFromElsewhere,
} from "./editor-state.js";
import { dropEditing, openEditing } from "./kept-editings.js";
import type { ChipTarget } from "./read-chip.js";
import { RecordFields } from "./record-fields.js";
import { SampleBox } from "./sample-box.js";

/**
 * The first check also comes after this delay, because setInterval doesn't call its function at
 * once.
 */
const SAMPLE_POLL_MS = 15_000;

interface ChipEditorProps {
  /** Null for a new chip. */
  target: ChipTarget | null;
  /**
   * Counts as false when left out. It lets the user choose the scope of a new chip, but not of an
   * existing one.
   */
  canPlatformChips?: boolean;
  /** Whether the user may only write chips that are for every organization. */
  everyOrgOnly?: boolean;
  /**
   * Called when the dialog is closed, after Cancel and after a submission. Of these, Cancel alone
   * drops the editing first.
   */
  onClose: () => void;
}

/** The dialog in which a chip is written, tested and submitted. Closing it with Escape keeps what was typed. */
export function ChipEditor(props: ChipEditorProps) {
  const { target, canPlatformChips = false, everyOrgOnly = false, onClose } = props;
  // The initializer runs for the first render, so one mounted dialog stays with one editing. A
  // later change of target or of the permissions doesn't reach it, and showing another chip needs
  // a new mount.
  const [editing] = useState(() => openEditing(target, { canPlatformChips, everyOrgOnly }));
  // The void makes the effect return nothing. React would otherwise get a promise where it expects
  // a cleanup function.
  useEffect(() => void editing.open(), [editing]);
  useSamplePoll(editing);
  const isSubmitted = useKeptState(editing, (state) => state.isSubmitted);
  // Lets the effect below call the latest onClose without depending on it. As a dependency, a new
  // function from the parent would run the effect again and close a second time.
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (isSubmitted) close();
  }, [isSubmitted]);
  return (
    // Don't read the edited text in this component. It would then render on each keystroke, and the dialog measures its
    // whole content each time.
    <Modal
      open
      size="xl"
      title={target ? `Edit ${target.label || target.id}` : "New chip"}
      onClose={onClose}
      footer={<EditorFooter editing={editing} onClose={onClose} />}
    >
      <ChipForm editing={editing} mayChooseScope={!target && canPlatformChips} isScopeFixed={everyOrgOnly} />
    </Modal>
  );
}

interface ChipFormProps {
  editing: ChipEditing;
  mayChooseScope: boolean;
  /**
   * Also true for the form's fields once anything was saved, whatever this says, because the scope
   * is only used when the chip is created.
   */
  isScopeFixed: boolean;
}

function ChipForm({ editing, mayChooseScope, isScopeFixed }: ChipFormProps) {
  const state = useKeptState(editing, (all) => all);
  const { text, work, obstacle, saved } = state;
  // Without text there is nothing to edit yet. An obstacle replaces the spinner with nothing,
  // because the footer already shows it with a button to try again.
  if (!text) return obstacle ? null : <Spinner />;
  return (
    // Disable the fields while submitting, because text that is typed then would neither be saved nor submitted.
    <fieldset disabled={work === "submitting"} className="flex min-w-0 flex-col gap-5">
      <RecordFields
        text={text}
        id={idOf(state)}
        isNew={state.chipId === null}
        isFromElsewhere={savedOf(state)?.isFromElsewhere ?? false}
        isFamilyOpen={savedOf(state)?.text.family === null}
        mayChooseScope={mayChooseScope}
        isScopeFixed={isScopeFixed || saved.length > 0}
        onType={editing.type}
      />
      <ChipFiles editing={editing} files={text.files} setAside={state.setAside} />
      <SampleBox editing={editing} state={state} text={text} isBlocked={isBlocked(state)} />
    </fieldset>
  );
}

/**
 * Null while there is no text, and also for an untouched text from elsewhere, so the user isn't
 * told about problems in something they haven't edited.
 */
const problemOf = (state: EditorState) =>
  state.text && !untouchedFromElsewhere(state) ? chipProblem(idOf(state), state.text) : null;
/**
 * Saving and submitting both need text, no work in progress, no obstacle and no problem in the
 * fields. Each button adds its own condition to this.
 */
const isBlocked = (state: EditorState) =>
  !state.text || state.work !== null || state.obstacle !== null || problemOf(state) !== null;

function EditorFooter({ editing, onClose }: { editing: ChipEditing; onClose: () => void }) {
  const state = useKeptState(editing, (all) => all);
  const { text, work } = state;
  // A summary of spaces counts as no sample request, so "  " needs no sample, while "A proposal"
  // keeps Submit disabled until the sample is ready. Saving a draft doesn't wait for it.
  const needsSample = Boolean(text?.summary.trim()) && !isSampleReady(state);
  // Asks first if something is unsaved, and a refusal leaves both the dialog and the text as they
  // were. The editing is dropped before closing, because closing alone would keep it for the next
  // time.
  const cancel = async () => {
    if (isUnsaved(state) && !(await confirmDiscard())) return;
    dropEditing(editing);
    onClose();
  };
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-3">
      <Troubles editing={editing} state={state} needsSample={needsSample} />
      <div className="flex flex-wrap justify-end gap-2">
        <Button type="button" variant="ghost" disabled={work === "submitting"} onClick={() => void cancel()}>
          Cancel
        </Button>
        <Button
          type="button"
          disabled={isBlocked(state) || untouchedFromElsewhere(state) !== undefined}
          onClick={() => void editing.saveDraft()}
        >
          {work === "saving" ? "Saving..." : "Save draft"}
        </Button>
        <Button
          type="button"
          variant="primary"
          disabled={isBlocked(state) || needsSample}
          onClick={() => void editing.submit()}
        >
          {work === "submitting" ? "Submitting..." : "Submit for review"}
        </Button>
      </div>
    </div>
  );
}

interface TroublesProps {
  editing: ChipEditing;
  state: EditorState;
  needsSample: boolean;
}

/**
 * Shows why the chip can't be saved or submitted, and what to do about it. It is in the footer, so that it is visible
 * wherever the form is scrolled to.
 */
function Troubles({ editing, state, needsSample }: TroublesProps) {
  const { error, obstacle, work } = state;
  // The error itself decides which button appears, so an error without a known remedy is shown as
  // text alone.
  const wayOut = remedyFor(error);
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2 empty:hidden">
      <Failure>{problemOf(state) ?? error}</Failure>
      {wayOut === "reopen" && (
        <Button type="button" size="sm" disabled={work !== null} onClick={() => void editing.read()}>
          Reopen
        </Button>
      )}
      {wayOut === "remove-dependency" && (
        <Button type="button" size="sm" disabled={work !== null} onClick={editing.removeDependency}>
          Remove the dependency
        </Button>
      )}
      <Failure>{obstacle}</Failure>
      {obstacle && (
        <Button type="button" size="sm" disabled={work !== null} onClick={() => void editing.open()}>
          Try again
        </Button>
      )}
      {needsSample && (
        <p className="text-muted">
          Make the review sample first, so the reviewer can see what this chip produces.
        </p>
      )}
    </div>
  );
}

/**
 * Reduces the sample to one boolean, so the timer isn't restarted by other changes. When a sample
 * goes from "making" to "made" without a file, the value stays true and the same timer runs on
 * until the file is there.
 */
function useSamplePoll(editing: ChipEditing): void {
  const isAwaited = useKeptState(
    editing,
    ({ sample }) => sample?.state === "making" || (sample?.state === "made" && !sample.file),
  );
  useEffect(() => {
    if (!isAwaited) return;
    const timer = setInterval(() => void editing.followSample(), SAMPLE_POLL_MS);
    // Stops the timer when the sample is no longer awaited, when the editing changes and when the
    // dialog unmounts. Without it, each restart would leave another timer running.
    return () => clearInterval(timer);
  }, [editing, isAwaited]);
}
