import { Modal } from "../../kit/modal.js";
import type { WorkflowProps } from "../workflows.js";

export function MarketingHub({ onClose }: WorkflowProps) {
  return (
    <Modal open title="Marketing" size="lg" onClose={onClose}>
      {null}
    </Modal>
  );
}
