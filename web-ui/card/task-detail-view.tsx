import { NotYet } from "../shell/not-yet.js";

export interface TaskDetailViewProps {
  slug: string;
  taskId: string;
  onBack: () => void;
  onSelectTask: (cardId: string) => void;
  /** Opens the project's scope at what lies outside of it. */
  onOpenScope: () => void;
}

export function TaskDetailView({ onBack }: TaskDetailViewProps) {
  return <NotYet name="Card" onBack={onBack} />;
}
