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
import type { ChipText } from "./chip-text.js";
import { type EditorState, idOf, isSampleReady, isUnsaved, wayOutOf } from "./editor-state.js";
import { dropEditing, openEditing } from "./kept-editings.js";
import type { ChipTarget } from "./read-chip.js";
import { RecordFields } from "./record-fields.js";
import { SampleBox } from "./sample-box.js";

const SAMPLE_POLL_MS = 15_000;

interface ChipEditorProps {
  /** Null for a new chip. */
  target: ChipTarget | null;
  canPlatformChips?: boolean;
  /** For people who write chips for every organization, and are no admins of theirs. */
  everyOrgOnly?: boolean;
  onClose: () => void;
}

/** Where a chip is written, tried and handed in. Closed with Escape, it keeps what was typed. */
export function ChipEditor(props: ChipEditorProps) {
  const { target, canPlatformChips = false, everyOrgOnly = false, onClose } = props;
  const [editing] = useState(() => openEditing(target, { canPlatformChips, everyOrgOnly }));
  const state = useKeptState(editing, (all) => all);
  const { text, work, obstacle, isSubmitted } = state;
  useEffect(() => void editing.open(), [editing]);
  useSamplePoll(editing, state);
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (isSubmitted) close();
  }, [isSubmitted]);

  const problem = text && chipProblem(idOf(state), text);
  const isBlocked = !text || work !== null || obstacle !== null || problem !== null;
  const needsSample = Boolean(text?.summary.trim()) && !isSampleReady(state);
  const cancel = async () => {
    if (isUnsaved(state) && !(await confirmDiscard())) return;
    dropEditing(editing);
    onClose();
  };
  return (
    <Modal
      open
      size="xl"
      title={target ? `Edit ${target.label || target.id}` : "New chip"}
      onClose={onClose}
      footer={
        <>
          <Button
            type="button"
            variant="ghost"
            disabled={work === "submitting"}
            onClick={() => void cancel()}
          >
            Cancel
          </Button>
          <Button type="button" disabled={isBlocked} onClick={() => void editing.saveDraft()}>
            {work === "saving" ? "Saving..." : "Save draft"}
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={isBlocked || needsSample}
            onClick={() => void editing.submit()}
          >
            {work === "submitting" ? "Submitting..." : "Submit for review"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5">
        {text ? (
          <ChipForm
            editing={editing}
            state={state}
            text={text}
            mayChooseScope={!target && canPlatformChips}
            isScopeFixed={everyOrgOnly}
            isBlocked={isBlocked}
          />
        ) : (
          !obstacle && <Spinner className="self-center" />
        )}
        <Troubles editing={editing} state={state} problem={problem} />
        {needsSample && (
          <p className="text-muted">
            Make the review sample first, so the reviewer can see what this chip produces.
          </p>
        )}
      </div>
    </Modal>
  );
}

interface ChipFormProps {
  editing: ChipEditing;
  state: EditorState;
  text: ChipText;
  mayChooseScope: boolean;
  isScopeFixed: boolean;
  isBlocked: boolean;
}

function ChipForm({ editing, state, text, mayChooseScope, isScopeFixed, isBlocked }: ChipFormProps) {
  return (
    // What is typed after "Submit for review" would neither be saved nor submitted.
    <fieldset disabled={state.work === "submitting"} className="flex min-w-0 flex-col gap-5">
      <RecordFields
        text={text}
        id={idOf(state)}
        isNew={state.chipId === null}
        mayChooseScope={mayChooseScope}
        isScopeFixed={isScopeFixed || state.saved.length > 0}
        onType={editing.type}
      />
      <ChipFiles editing={editing} files={text.files} setAside={state.setAside} />
      <SampleBox editing={editing} state={state} text={text} isBlocked={isBlocked} />
    </fieldset>
  );
}

interface TroublesProps {
  editing: ChipEditing;
  state: EditorState;
  problem: string | null;
}

/** What keeps the chip from being saved, and the way out. */
function Troubles({ editing, state: { error, obstacle, work }, problem }: TroublesProps) {
  const wayOut = wayOutOf(error);
  return (
    <div className="flex flex-col items-start gap-2 empty:hidden">
      <Failure>{problem ?? error}</Failure>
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
    </div>
  );
}

function useSamplePoll(editing: ChipEditing, { sample }: EditorState): void {
  const isAwaited = sample?.state === "making" || (sample?.state === "made" && !sample.file);
  useEffect(() => {
    if (!isAwaited) return;
    const timer = setInterval(() => void editing.followSample(), SAMPLE_POLL_MS);
    return () => clearInterval(timer);
  }, [editing, isAwaited]);
}
