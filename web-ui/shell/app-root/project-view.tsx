import { type ReactNode, useEffect, useRef, useState } from "react";
import { BoardView } from "../../board/board-view.js";
import { MemoryReviewButton } from "../../brain/memory-review-button.js";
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

/** The active project: an open card, or its board and what belongs to it. Each screen begins anew with its project. */
export function ProjectView(props: ProjectViewProps) {
  const { at, go, project } = props;
  if (at.card !== null) {
    return (
      <CardLayer key={project} onEscape={go.closeCard}>
        <TaskDetailView
          slug={project}
          taskId={at.card}
          onBack={go.closeCard}
          onSelectTask={go.selectCard}
          onOpenScope={go.showOutOfScope}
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
      return <GitHistory key={project} slug={project} onBack={go.showBoard} />;
    case "board":
      return <Board key={project} {...props} />;
  }
}

/** Escape closes an open card once nothing lies over it. */
function CardLayer({ onEscape, children }: { onEscape: () => void; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  useLayer({ isOpen: true, element, onEscape });
  return (
    <div ref={element} className="flex min-h-0 flex-1 flex-col">
      {children}
    </div>
  );
}

function Board({ at, go, project, data }: ProjectViewProps) {
  const { sessionMap, cards, pendingCount } = data;
  const [isSettingUp, setUp] = useState(false);
  const search = at.search?.slug === project ? at.search : null;
  useEffect(() => {
    if (search) return () => go.forgetSearch(search);
  }, [search, go]);
  useEffect(() => {
    const timer = setTimeout(fetchCardScreen, BOARD_RESTS_MS);
    return () => clearTimeout(timer);
  }, []);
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
          onSelectTerminal={go.selectTerminal}
          onOpenTask={go.selectCard}
          onToggleGit={go.toggleGit}
          onToggleMemory={go.toggleMemory}
          onToggleScope={go.toggleScope}
          onOpenProjectSettings={() => setUp(true)}
          memoryReview={<MemoryReviewButton count={pendingCount} />}
        />
      </ScreenBoundary>
      {isSettingUp && <ProjectSettingsDialog slug={project} onClose={() => setUp(false)} />}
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
