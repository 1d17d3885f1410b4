import { onDemand } from "../on-demand.js";

const loadView = () => import("./terminal-view.js").then((file) => file.TerminalView);

/** What every view of a terminal is made of. The emulator is fetched with the first one. */
export const TerminalView = onDemand(loadView);

/** Fetches the emulator while nobody waits for it. */
export function prefetchTerminal(): void {
  // Whoever needs it tries again, and tells.
  loadView().catch(() => undefined);
}

export interface TerminalTabProps {
  /** A card's terminal has the card's id. */
  taskId: string;
  onCopy?: (text: string) => void;
  /** A key was typed, but no program runs that could take it. */
  onIdleKey?: () => void;
  /** Leaves the page its two keys. */
  isInPanel?: boolean;
  /** Takes the keyboard as soon as it shows. Default: it does. */
  takesFocus?: boolean;
}

/** The view of any terminal. */
export function TerminalTab({ taskId, isInPanel, ...rest }: TerminalTabProps) {
  return <TerminalView key={taskId} terminalId={taskId} fontSize={13} leavesPageKeys={isInPanel} {...rest} />;
}
