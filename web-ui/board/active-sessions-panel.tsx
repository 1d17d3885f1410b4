export interface ActiveSessionsPanelProps {
  /** The card that the main area shows. */
  activeTaskId: string | null;
  onNavigate: (projectId: string, taskId: string) => void;
}

/** The active sessions of all projects, under the sidebar's list. Nothing while there are none. */
export function ActiveSessionsPanel(_: ActiveSessionsPanelProps) {
  return null;
}
