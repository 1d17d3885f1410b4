import { useEffect, useRef, useState } from "react";
import type { SessionMap } from "../../shell/project-records.js";
import { nextSelection, type SessionTab } from "./session-tabs.js";

interface PanelSelection {
  tabs: readonly SessionTab[];
  sessionMap: SessionMap | undefined;
  activeTerminal: string | null;
  isTrashed: boolean;
  isExpanded: boolean;
  shellId: string;
  /** Called when the panel selects a terminal by itself. This must not open the panel. */
  select: (terminalId: string) => void;
  fold: () => void;
}

/**
 * Keeps a useful terminal selected when sessions start and end. Returns whether the active terminal was selected
 * automatically, because then it must not take the keyboard focus from the user.
 */
export function usePanelSelection(panel: PanelSelection): boolean {
  const { tabs, sessionMap, activeTerminal, isTrashed, isExpanded, shellId } = panel;
  // A terminal that is active from the start was restored with the board, so it counts as selected automatically.
  const [unasked, setUnasked] = useState(isExpanded ? activeTerminal : null);
  const before = useRef<number>(undefined);
  const latest = useRef(panel);
  latest.current = panel;

  // biome-ignore lint/correctness/useExhaustiveDependencies: only runs when one of these changes.
  useEffect(() => {
    if (!sessionMap) return;
    const tabsBefore = before.current ?? tabs.length;
    before.current = tabs.length;
    const next = nextSelection(
      { tabs, activeTerminal, isTrashed, isExpanded },
      tabsBefore,
      sessionMap,
      shellId,
    );
    if (!next) return;
    if (isExpanded) setUnasked(next.terminalId);
    latest.current.select(next.terminalId);
    if (next.folds) latest.current.fold();
  }, [tabs.length, activeTerminal, isTrashed, isExpanded, !sessionMap]);

  return unasked !== null && unasked === activeTerminal;
}
