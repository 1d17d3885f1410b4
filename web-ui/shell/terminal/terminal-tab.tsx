import { onDemand } from "../on-demand.js";

const loadView = () => import("./terminal-view.js").then((file) => file.TerminalView);

/** Every view of a terminal uses this component. The emulator is loaded with the first one. */
export const TerminalView = onDemand(loadView);

/** Loads the emulator before the user needs it. */
export function prefetchTerminal(): void {
  // If this fails, the first terminal tries again and shows the error.
  loadView().catch(() => undefined);
}

export interface TerminalTabProps {
  /** A card's terminal has the card's id. */
  taskId: string;
  onCopy?: (text: string) => void;
  /** Called when the user has typed, although no program is running that could receive it. */
  onIdleKey?: () => void;
  /**
   * Whether the terminal is in the bottom panel. The page then keeps the keys that collapse the panel and open the
   * settings.
   */
  isInPanel?: boolean;
  /** Whether the terminal takes the focus when it is first shown. Defaults to true. */
  takesFocus?: boolean;
}

export function TerminalTab({ taskId, isInPanel, ...rest }: TerminalTabProps) {
  return <TerminalView key={taskId} terminalId={taskId} fontSize={13} leavesPageKeys={isInPanel} {...rest} />;
}
