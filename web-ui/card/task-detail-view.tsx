import { CardScreen } from "./card-screen.js";
import { TaskRail } from "./rail/task-rail.js";

export interface TaskDetailViewProps {
  slug: string;
  taskId: string;
  onBack: () => void;
  onSelectTask: (cardId: string) => void;
  /** Opens the project's scope at what lies outside of it. */
  onOpenScope?: () => void;
}

/** A card of the project, with the others at hand. */
export function TaskDetailView({ slug, taskId, onBack, onSelectTask, onOpenScope }: TaskDetailViewProps) {
  return (
    <div className="flex min-h-0 flex-1">
      <TaskRail slug={slug} activeTaskId={taskId} onSelectTask={onSelectTask} onBack={onBack} />
      <CardScreen
        key={taskId}
        slug={slug}
        cardId={taskId}
        onBack={onBack}
        onSelectTask={onSelectTask}
        onOpenScope={onOpenScope}
      />
    </div>
  );
}
