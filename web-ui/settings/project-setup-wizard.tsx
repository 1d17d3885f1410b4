import { CopyButton } from "../kit/copy-button.js";
import { Modal } from "../kit/modal.js";

export interface ProjectSetupWizardProps {
  onClose: () => void;
  onDone: (projectId: string) => void;
  /** Done, and the user wants to write down what was agreed with the client. */
  onOpenScope: (projectId: string) => void;
}

const COMMAND = "plenara add <folder>";

export function ProjectSetupWizard({ onClose }: ProjectSetupWizardProps) {
  return (
    <Modal open size="sm" title="Add a project" onClose={onClose}>
      <p className="text-muted">Run this in a terminal, with the folder of a git repository:</p>
      <div className="mt-3 flex items-center gap-2 rounded-control bg-surface-2 py-1 pr-1 pl-3">
        <code className="min-w-0 flex-1 font-mono text-body wrap-anywhere">{COMMAND}</code>
        <CopyButton text={COMMAND} label="Copy" size="sm" />
      </div>
      <p className="mt-3 text-muted">The project then appears in the sidebar by itself.</p>
    </Modal>
  );
}
