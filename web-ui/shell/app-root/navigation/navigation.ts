import type { BoardSearchRequest, NewCardRequest } from "../../../board/board-view.js";
import type { ScopeTab } from "../../../brain/scope/scope-view.js";
import type { AppMode } from "../../app-modes.js";

/** What stands in the main area while no project is active. */
export type Area = "tasks" | "emails" | "comments" | "inbox" | "suggestions" | "admin";

export type SubView = "board" | "git" | "memory" | "scope";

/** Somebody asked for a card. The project may be named by id, slug or name. */
export interface CardRequest {
  slug: string;
  cardId: string;
  /** Search the board for it instead of opening it. */
  search: boolean;
}

/** A project that was just added, and is not in the list yet. */
export interface AwaitedProject {
  id: string;
  scope: boolean;
  /** The project that was active then: with another one active, the user has gone on. */
  from: string | null;
}

/** Where the user is. One object, so that each step from place to place is one plain function. */
export interface Navigation {
  mode: AppMode;
  /** The mode that the page began with was held against what is switched on. Later ones are the user's choice. */
  isModeJudged: boolean;
  project: string | null;
  card: string | null;
  subView: SubView;
  scopeTab: ScopeTab | null;
  /** The branch that the Git screen opens on, when it was asked for. */
  gitBranch: string | null;
  area: Area;
  isTerminalOpen: boolean;
  activeTerminal: string | null;
  isWizardOpen: boolean;
  /** The dialog of the project board, and the tab that it opens at. */
  settings: { tab?: string } | null;
  /** The dialog of the other modes. */
  isModeSettingsOpen: boolean;
  sitesTab: string;
  design: string | null;
  coworkItem: string | null;
  siteUpdate: string | null;
  cardRequest: CardRequest | null;
  search: BoardSearchRequest | null;
  newCard: NewCardRequest | null;
  awaited: AwaitedProject | null;
}

/** With the area of all projects, which a mode always begins at. Open settings would come up again at the next visit. */
export function switchMode(at: Navigation, mode: AppMode): Navigation {
  return { ...at, area: "tasks", mode, settings: null, isModeSettingsOpen: false };
}

export function openArea(at: Navigation, area: Area): Navigation {
  return { ...at, mode: "dev", project: null, card: null, area };
}

export function showAllProjects(at: Navigation): Navigation {
  return { ...at, project: null, card: null, activeTerminal: null, subView: "board" };
}

/** From the sidebar. With a card open before, the card that works in the new project opens. */
export function selectProject(at: Navigation, project: string, workingCard: string | null): Navigation {
  if (at.project === project) return at;
  const card = at.card === null ? null : workingCard;
  return { ...at, project, card, activeTerminal: null, subView: "board" };
}

export function openProject(at: Navigation, project: string): Navigation {
  return { ...switchMode(at, "dev"), project, card: null, activeTerminal: null, subView: "board" };
}

export function openCard(at: Navigation, project: string, card: string): Navigation {
  // The inbox has no list of projects, to which the way back from the card leads.
  const area = at.area === "inbox" ? "tasks" : at.area;
  return { ...at, area, project, card, gitBranch: null };
}

export function selectTerminal(at: Navigation, taskId: string, mayUnfold: boolean): Navigation {
  return { ...at, activeTerminal: taskId, isTerminalOpen: at.isTerminalOpen || mayUnfold };
}

export function showTerminalOf(
  at: Navigation,
  project: string,
  taskId: string,
  mayUnfold: boolean,
): Navigation {
  return selectTerminal({ ...at, project, card: null, subView: "board" }, taskId, mayUnfold);
}

export function toggleSubView(at: Navigation, subView: SubView): Navigation {
  const next = at.subView === "board" ? subView : "board";
  return { ...at, subView: next, scopeTab: subView === "scope" ? null : at.scopeTab, gitBranch: null };
}

export function showBranch(at: Navigation, gitBranch: string): Navigation {
  return { ...at, card: null, subView: "git", gitBranch };
}

export function requestCard(at: Navigation, cardRequest: CardRequest): Navigation {
  return { ...switchMode(at, "dev"), subView: "board", cardRequest };
}

export function requestNewCard(at: Navigation, newCard: NewCardRequest): Navigation {
  return { ...switchMode(at, "dev"), subView: "board", card: null, project: newCard.slug, newCard };
}

export function awaitProject(at: Navigation, id: string, scope: boolean): Navigation {
  return { ...at, isWizardOpen: false, awaited: { id, scope, from: at.project } };
}
