import { Modal } from "../../kit/modal.js";
import { BoardStats } from "./board-stats.js";
import { GitStats } from "./git-stats.js";

interface ProjectStatsDialogProps {
  slug: string;
  projectName: string;
  /** Whether the project is in the team cloud. Only the cloud has statistics about the board. */
  cloudSynced: boolean;
  onClose: () => void;
}

export function ProjectStatsDialog({ slug, projectName, cloudSynced, onClose }: ProjectStatsDialogProps) {
  return (
    <Modal open size="xl" title={`${projectName} stats`} onClose={onClose}>
      <div className="flex flex-col gap-8 pb-2">
        {cloudSynced ? (
          <BoardStats slug={slug} />
        ) : (
          <p className="text-muted">This project is not on Voxbury, so there are no board stats.</p>
        )}
        <GitStats slug={slug} />
      </div>
    </Modal>
  );
}
