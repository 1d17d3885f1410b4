import { useRef, useState } from "react";
import { DraftScope } from "../../kit/forms/drafts.js";
import { DraftContext } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { useKeptFocus } from "../dialog/kept-focus.js";
import { ReadState } from "../dialog/read-state.js";
import { ProjectSettingsPanel } from "./project-settings-panel.js";

export interface ProjectSettingsDialogProps {
  /** The project's id or slug. */
  slug: string;
  onClose: () => void;
}

export function ProjectSettingsDialog({ slug, onClose }: ProjectSettingsDialogProps) {
  const [drafts] = useState(() => new DraftScope());
  const project = rpc.project.get.useQuery({ slug });
  const content = useRef<HTMLDivElement>(null);
  useKeptFocus(content);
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
        <div ref={content}>
          <ReadState query={project}>{(data) => <ProjectSettingsPanel project={data} />}</ReadState>
        </div>
      </Modal>
    </DraftContext>
  );
}
