import { useRef } from "react";
import { useIsNarrow } from "../shell/use-is-narrow.js";
import { CardScreen } from "./card-screen.js";
import { TaskRail } from "./rail/task-rail.js";

/** In a narrower window, the list of cards would leave too little room for the open one. */
const MIN_WIDTH_REM = 56;

export interface TaskDetailViewProps {
  slug: string;
  taskId: string;
  onBack: () => void;
  /**
   * Called when the user is done with the card, because it was completed, moved to the trash or moved to another
   * project.
   */
  onLeave: () => void;
  onSelectTask: (cardId: string) => void;
  /** Opens the project's scope at the section for work outside of it. */
  onOpenScope?: () => void;
  /** Opens the Git screen on a branch. */
  onOpenBranch?: (branch: string) => void;
}

/** Shows an open card next to the list of the project's other cards. */
export function TaskDetailView(props: TaskDetailViewProps) {
  const { slug, taskId, onBack, onLeave, onSelectTask, onOpenScope, onOpenBranch } = props;
  const view = useRef<HTMLDivElement>(null);
  const isNarrow = useIsNarrow(view, MIN_WIDTH_REM);
  return (
    <div ref={view} className="flex min-h-0 min-w-0 flex-1">
      <TaskRail
        slug={slug}
        activeTaskId={taskId}
        onSelectTask={onSelectTask}
        onBack={onBack}
        isNarrow={isNarrow}
      />
      <CardScreen
        key={taskId}
        slug={slug}
        cardId={taskId}
        onBack={onLeave}
        onSelectTask={onSelectTask}
        onOpenScope={onOpenScope}
        onOpenBranch={onOpenBranch}
      />
    </div>
  );
}
