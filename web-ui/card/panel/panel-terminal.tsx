import { useEffect } from "react";
import { isShellId } from "../../shell/terminal/terminal-id.js";
import { TerminalTab } from "../../shell/terminal/terminal-tab.js";
import { saveClip } from "../save-clip.js";

interface PanelTerminalProps {
  slug: string;
  terminalId: string;
  cardTitle: string | undefined;
  takesFocus: boolean;
  /** Starts the project's shell if it isn't running. */
  onStartShell: () => void;
}

export function PanelTerminal(props: PanelTerminalProps) {
  const { slug, terminalId, takesFocus, onStartShell } = props;
  const isShell = isShellId(terminalId);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only runs when a terminal opens. A shell that the user has ended isn't started again.
  useEffect(() => {
    if (isShell) onStartShell();
  }, [terminalId]);

  const cardTitle = isShell ? "Terminal" : props.cardTitle || terminalId;
  return (
    <TerminalTab
      isInPanel
      taskId={terminalId}
      takesFocus={takesFocus}
      onCopy={(text) => saveClip({ slug, text, cardId: terminalId, cardTitle })}
      onIdleKey={isShell ? onStartShell : undefined}
    />
  );
}
