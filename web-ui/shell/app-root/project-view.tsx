import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { BoardView } from "../../board/board-view.js";
import { MemoryReviewButton } from "../../brain/memory/memory-review-button.js";
import { sessionTabs } from "../../card/panel/session-tabs.js";
import { isFocusFree } from "../../kit/focus-free.js";
import { useLayer } from "../../kit/layer.js";
import { ScreenBoundary } from "../on-demand.js";
import type { Navigation } from "./navigation/navigation.js";
import type { Navigator } from "./navigation/navigator.js";
import type { ProjectData } from "./project-data.js";
import {
  fetchCardScreen,
  GitHistory,
  MemoryView,
  ProjectSettingsDialog,
  ScopeView,
  TaskDetailView,
  TerminalPanel,
} from "./screens.js";

const BOARD_RESTS_MS = 1000;

interface ProjectViewProps {
  at: Navigation;
  go: Navigator;
  project: string;
  data: ProjectData;
}

/**
 * Shows the active project: an open card, the board or a related screen. The `key` resets each of them when the project
 * changes.
 */
export function ProjectView(props: ProjectViewProps) {
  const { at, go, project, data } = props;
  const lastCard = useRef<string | null>(null);
  useEffect(() => {
    lastCard.current = at.card;
  });
  const clickedCard = useRef<string | null>(null);
  if (at.card !== null) {
    const { card } = at;
    const goBack = () => {
      // If the user opened this card by clicking it on the board, show its terminal there. Not if the card has no tab,
      // because an empty panel would cover half of the board.
      const hasTab = sessionTabs(data.sessionMap, data.cards).some(({ taskId }) => taskId === card);
      if (card === clickedCard.current && hasTab) go.selectTerminal(card);
      go.closeCard();
    };
    return (
      <CardLayer key={project} onEscape={goBack}>
        <TaskDetailView
          slug={project}
          taskId={card}
          onBack={goBack}
          onLeave={go.closeCard}
          onSelectTask={go.selectCard}
          onOpenScope={go.showOutOfScope}
          onOpenBranch={go.showBranch}
        />
      </CardLayer>
    );
  }
  switch (at.subView) {
    case "memory":
      return <MemoryView key={project} slug={project} onBack={go.showBoard} />;
    case "scope":
      return <ScopeView key={project} slug={project} initialTab={at.scopeTab} onBack={go.leaveScope} />;
    case "git":
      return <GitHistory key={project} slug={project} initialBranch={at.gitBranch} onBack={go.showBoard} />;
    case "board":
      return <Board key={project} {...props} lastCard={lastCard} clickedCard={clickedCard} />;
  }
}

/** Closes an open card on Escape, if nothing is open above it. */
function CardLayer({ onEscape, children }: { onEscape: () => void; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  useLayer({ isOpen: true, element, onEscape });
  // Focus the card's screen, because the focused element was on the board and is gone. The next Tab then leads into the
  // card.
  useEffect(() => focusUnlessElsewhere(element.current), []);
  return (
    <div ref={element} tabIndex={-1} className="flex min-h-0 flex-1 flex-col outline-none">
      {children}
    </div>
  );
}

function focusUnlessElsewhere(element: HTMLElement | null): void {
  if (isFocusFree()) element?.focus();
}

interface BoardProps extends ProjectViewProps {
  /** The card that was open last. It gets the focus when the board shows again. */
  lastCard: RefObject<string | null>;
  /** The card that was last clicked on the board, whose terminal shows when the user goes back. */
  clickedCard: RefObject<string | null>;
}

function Board({ at, go, project, data, lastCard, clickedCard }: BoardProps) {
  const { sessionMap, cards, pendingCount } = data;
  const [settingsTab, openSettings] = useState<"Sync" | "Build" | "Marrowby" | null>(null);
  const search = at.search?.slug === project ? at.search : null;
  useEffect(() => {
    if (search) return () => go.forgetSearch(search);
  }, [search, go]);
  useEffect(() => {
    const timer = setTimeout(fetchCardScreen, BOARD_RESTS_MS);
    return () => clearTimeout(timer);
  }, []);
  useEffect(() => {
    const card = lastCard.current;
    if (card)
      focusUnlessElsewhere(document.querySelector(`[data-card="${CSS.escape(card)}"] [role="group"]`));
  }, [lastCard]);
  return (
    <>
      <ScreenBoundary>
        <BoardView
          slug={project}
          search={search}
          newCardRequest={at.newCard?.slug === project ? at.newCard : null}
          onNewCardRequestHandled={go.forgetNewCard}
          sessionMap={sessionMap}
          cards={cards}
          onOpenCardElsewhere={go.openCard}
          onSelectTerminal={(card) => {
            clickedCard.current = card;
          }}
          onOpenTask={go.selectCard}
          onToggleGit={go.toggleGit}
          onToggleMemory={go.toggleMemory}
          onToggleScope={go.toggleScope}
          onOpenProjectSettings={openSettings}
          memoryReview={<MemoryReviewButton count={pendingCount} />}
        />
      </ScreenBoundary>
      {settingsTab && (
        <ProjectSettingsDialog slug={project} initialTab={settingsTab} onClose={() => openSettings(null)} />
      )}
      <TerminalPanel
        slug={project}
        sessionMap={sessionMap}
        cards={cards}
        expanded={at.isTerminalOpen}
        activeTerminal={at.activeTerminal}
        onToggle={go.toggleTerminal}
        onSelectTerminal={go.selectTerminal}
      />
    </>
  );
}
