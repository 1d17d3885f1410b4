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
  /** By the panel itself, which must not open it. */
  select: (terminalId: string) => void;
  fold: () => void;
}

/**
 * Keeps something useful selected as sessions come and go. Gives whether the active terminal was put there while the
 * user did something else: then it must not take the keyboard.
 */
export function usePanelSelection(panel: PanelSelection): boolean {
  const { tabs, sessionMap, activeTerminal, isTrashed, isExpanded, shellId } = panel;
  // What stands here from the start came back with the board.
  const [unasked, setUnasked] = useState(isExpanded ? activeTerminal : null);
  const before = useRef<number>(undefined);
  const latest = useRef(panel);
  latest.current = panel;

  // biome-ignore lint/correctness/useExhaustiveDependencies: it looks whenever one of these changes, and at nothing else.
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
