import type { ProjectCards, SessionMap } from "../shell/project-records.js";

export interface TerminalPanelProps {
  slug: string;
  sessionMap: SessionMap | undefined;
  cards: ProjectCards;
  expanded: boolean;
  /** The card whose terminal shows. */
  activeTerminal: string | null;
  onToggle: () => void;
  onSelectTerminal: (taskId: string) => void;
}

/** The terminals of a project's sessions, under its board. */
export function TerminalPanel(_: TerminalPanelProps) {
  return null;
}
