import { useState } from "react";
import { DraftScope } from "../../kit/forms/drafts.js";
import { DraftContext } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { ProjectSettingsPanel } from "./project-settings-panel.js";

export interface ProjectSettingsDialogProps {
  /** The project's id or slug. */
  slug: string;
  onClose: () => void;
}

export function ProjectSettingsDialog({ slug, onClose }: ProjectSettingsDialogProps) {
  const [drafts] = useState(() => new DraftScope());
  const project = rpc.project.get.useQuery({ slug });
  const close = async () => {
    if (await drafts.confirmLeave()) onClose();
  };
  return (
    <DraftContext value={drafts}>
      <Modal
        open
        title={`Project settings — ${project.data?.name ?? slug}`}
        className="h-[min(85vh,48rem)]"
        onClose={() => void close()}
      >
        <ReadState query={project}>{(data) => <ProjectSettingsPanel project={data} />}</ReadState>
      </Modal>
    </DraftContext>
  );
}
