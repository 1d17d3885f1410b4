/*
 * Shows a chip's form in a dialog, next to its preview, with the button that runs it in the
 * footer. The dialog calls useChipRun itself and passes the state down, because the footer and the
 * form both depend on it.
 */
import { type ReactNode, useId } from "react";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Modal } from "../../kit/modal.js";
import { ChipPreviewLayout } from "./chip-preview-layout.js";
import type { ChipSkill } from "./chip-routes.js";
import { ChipRunForm, useChipRun } from "./chip-run-form.js";

interface ChipRunDialogProps {
  skill: ChipSkill;
  family: "marketing" | "proposals";
  /** Shown above the form. */
  intro?: ReactNode;
  onBack: () => void;
  onClose: () => void;
  onStarted: (itemId: string) => void;
}

export function ChipRunDialog(props: ChipRunDialogProps) {
  const { skill, family, intro, onBack, onClose, onStarted } = props;
  const { id: chipId, label, sampleSummary: placeholder, inputs, result } = skill;
  const chip = { chipId, family, label, placeholder, inputs, result };
  const state = useChipRun(chip, onStarted);
  // Links the footer's submit button to the form, which doesn't contain it.
  const formId = useId();
  // With an obstacle the button isn't disabled, and Button receives the obstacle instead. The run
  // still can't start then, because `isReady` is false and `run` checks it.
  const footer = (
    <DialogFooter onBack={onBack}>
      {!state.isStarting && <UnsavedMark draft={state.kept.draft} />}
      <Button
        type="submit"
        form={formId}
        variant="primary"
        obstacle={state.obstacle}
        disabled={!state.isReady && !state.obstacle}
      >
        {state.isStarting ? "Starting…" : "Run"}
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title={label} size="xl" onClose={onClose} footer={footer}>
      <ChipPreviewLayout chipId={chipId}>
        <div className="flex flex-col gap-4">
          {intro}
          <ChipRunForm id={formId} chip={chip} state={state} />
        </div>
      </ChipPreviewLayout>
    </Modal>
  );
}
