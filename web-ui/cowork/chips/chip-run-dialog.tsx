import { DialogFooter } from "../../kit/dialog-footer.js";
import { Modal } from "../../kit/modal.js";
import { ChipPreviewLayout } from "./chip-preview-layout.js";
import type { ChipSkill } from "./chip-routes.js";
import { ChipRunForm } from "./chip-run-form.js";

interface ChipRunDialogProps {
  skill: ChipSkill;
  onBack: () => void;
  onClose: () => void;
  onStarted: (itemId: string) => void;
}

export function ChipRunDialog({ skill, onBack, onClose, onStarted }: ChipRunDialogProps) {
  const { id, label, sampleSummary, inputs, result } = skill;
  return (
    <Modal open title={label} size="xl" onClose={onClose} footer={<DialogFooter onBack={onBack} />}>
      <ChipPreviewLayout chipId={id}>
        <ChipRunForm
          chipId={id}
          family="marketing"
          label={label}
          placeholder={sampleSummary}
          inputs={inputs}
          result={result}
          onStarted={onStarted}
        />
      </ChipPreviewLayout>
    </Modal>
  );
}
