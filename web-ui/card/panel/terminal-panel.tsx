import { useEffect, useMemo, useRef, useState } from "react";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { classNames } from "../../kit/class-names.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { restNote } from "../../shell/cards/card-state.js";
import { resumeCard } from "../../shell/cards/resume-card.js";
import { completeCard } from "../../shell/completion/complete-card.js";
import { useAutoTimeLogGate } from "../../shell/completion/time-log-gate.js";
import type { ProjectCards, SessionMap } from "../../shell/project-records.js";
import { ResizeStrip } from "../../shell/resize-strip.js";
import { terminalDebugLogger } from "../../shell/terminal/debug-log.js";
import { focusTerminal, focusTerminalSoon } from "../../shell/terminal/terminal-focus.js";
import { isShellId, projectShellId } from "../../shell/terminal/terminal-id.js";
import { prefetchTerminal } from "../../shell/terminal/terminal-tab.js";
import { ConsoleUtilities } from "../card-sections.js";
import { roomForStrip } from "../console/strip-room.js";
import { panelHeight } from "./panel-height.js";
import { PanelTabs } from "./panel-tabs.js";
import { PanelTerminal } from "./panel-terminal.js";
import { sessionTabs } from "./session-tabs.js";
import { StatusBanner } from "./status-banner.js";
import { usePanelSelection } from "./use-panel-selection.js";

/** The tab bar's height until it is measured. */
const BAR_PX = 36;
/** The terminal's code is loaded after this time, so that the board is drawn first. */
const PREFETCH_DELAY_MS = 1_000;
const AFTER_RESUME_MS = [50, 200, 500, 1_000, 2_000];

const debugFocus = terminalDebugLogger("terminal:focus");

export interface TerminalPanelProps {
  slug: string;
  sessionMap: SessionMap | undefined;
  cards: ProjectCards;
  expanded: boolean;
  /** The terminal that is shown: a card's, or the project's shell. Null if none is selected. */
  activeTerminal: string | null;
  onToggle: () => void;
  /** `isAutomatic` is true if the panel selects a terminal by itself. This must not open the panel. */
  onSelectTerminal: (taskId: string, isAutomatic?: boolean) => void;
}

/** The terminals of a project's sessions and its shell, below the board. */
export function TerminalPanel(props: TerminalPanelProps) {
  const { slug, sessionMap, cards, expanded, activeTerminal, onToggle, onSelectTerminal } = props;
  const tabs = useMemo(() => sessionTabs(sessionMap, cards), [sessionMap, cards]);
  const height = panelHeight.use();
  const shell = useAction(rpc.session.spawnShell);
  const gate = useAutoTimeLogGate(slug);
  const card = cards?.find(({ id }) => id === activeTerminal);
  const session = activeTerminal === null ? undefined : sessionMap?.[activeTerminal];
  const isUnasked = usePanelSelection({
    tabs,
    sessionMap,
    activeTerminal,
    isTrashed: card?.columnId === TRASH_COLUMN && !session?.alive,
    isExpanded: expanded,
    shellId: projectShellId(slug),
    select: (terminalId) => onSelectTerminal(terminalId, true),
    fold: onToggle,
  });

  const bar = useRef<HTMLDivElement>(null);
  const [barHeight, setBarHeight] = useState(BAR_PX);
  useEffect(() => setBarHeight(bar.current?.offsetHeight || BAR_PX), []);
  useEffect(() => {
    const timer = setTimeout(prefetchTerminal, PREFETCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);

  const state = session?.state;
  const isWorking = tabs.some((tab) => tab.isWorking);
  // A card that was opened but never started has no terminal.
  const hasTerminal =
    activeTerminal !== null &&
    (!sessionMap || isShellId(activeTerminal) || Object.hasOwn(sessionMap, activeTerminal));

  const select = (terminalId: string) => {
    onSelectTerminal(terminalId);
    requestAnimationFrame(() => {
      debugFocus("tab click rAF focus");
      focusTerminal(terminalId);
    });
  };
  const resume = (taskId: string) => {
    focusTerminal(taskId);
    focusTerminalSoon(taskId, AFTER_RESUME_MS);
    void resumeCard(slug, taskId);
  };

  return (
    <section
      aria-label="Terminals"
      // On a screen with little height, leaves room for one card, because the user can still move through the board
      // with the keyboard.
      style={expanded ? { height, maxHeight: "max(40%, min(80%, 100% - 16rem))" } : undefined}
      className={classNames(
        "relative flex shrink-0 flex-col border-t bg-surface-1 transition-colors",
        roomForStrip,
        isWorking ? "border-running/50" : "border-hairline",
      )}
    >
      {expanded && (
        <ResizeStrip
          edge="top"
          label="Drag to resize terminal panel"
          size={height}
          min={panelHeight.min}
          max={panelHeight.max}
          onGrow={(pixels) => panelHeight.set(height + pixels)}
        />
      )}
      <PanelTabs
        ref={bar}
        tabs={tabs}
        activeTerminal={activeTerminal}
        isShellActive={activeTerminal !== null && isShellId(activeTerminal)}
        isExpanded={expanded}
        onSelect={select}
        onShell={() => shell.run({ slug }, ({ shellId }) => select(shellId))}
        onToggle={onToggle}
      />
      {expanded && activeTerminal !== null && state && !isShellId(activeTerminal) && (
        <StatusBanner
          // Must differ from the key of the terminal next to it. Otherwise React would keep the banner of each card
          // that was shown before.
          key={`banner ${activeTerminal}`}
          taskId={activeTerminal}
          state={state === "running" && card?.columnId === "review" ? "review" : state}
          note={state === "review" ? restNote(session)?.text : undefined}
          onResume={() => resume(activeTerminal)}
          onComplete={() => void completeCard(slug, activeTerminal, { card: card ?? {}, gate })}
        />
      )}
      {expanded &&
        (!hasTerminal ? (
          <p className="px-4 pt-7.5 pb-4 text-muted">Select a session tab to view its terminal</p>
        ) : (
          <PanelTerminal
            key={activeTerminal}
            slug={slug}
            terminalId={activeTerminal}
            cardTitle={card?.title}
            takesFocus={!isUnasked}
            onStartShell={() => shell.run({ slug })}
          />
        ))}
      <ConsoleUtilities
        slug={slug}
        expanded={expanded}
        top={barHeight}
        onExpand={() => !expanded && onToggle()}
      />
    </section>
  );
}
