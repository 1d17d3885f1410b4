import { Modal } from "../../kit/modal.js";
import type { WorkflowProps } from "../workflows.js";

export function DepartmentChipsDialog({ onClose }: Pick<WorkflowProps, "onClose">) {
  return (
    <Modal open title="Departments" size="lg" onClose={onClose}>
      {null}
    </Modal>
  );
}
