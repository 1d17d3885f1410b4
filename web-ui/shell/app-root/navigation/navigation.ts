import type { BoardSearchRequest, NewCardRequest } from "../../../board/board-view.js";
import type { ScopeTab } from "../../../brain/scope/scope-view.js";
import type { AppMode } from "../../app-modes.js";

/** The screens that show while no project is active. */
export type Area = "tasks" | "emails" | "comments" | "inbox" | "suggestions" | "admin";

export type SubView = "board" | "git" | "memory" | "scope";

/** A request to show a card. `slug` may be the project's id, slug or name. */
export interface CardRequest {
  slug: string;
  cardId: string;
  /** Whether to search the board for the card instead of opening it. */
  search: boolean;
}

/** A project that was just added and isn't in the list yet. */
export interface AwaitedProject {
  id: string;
  scope: boolean;
  /**
   * The project that was active when the new one was added. If another one is active now, the page doesn't switch to
   * the new project.
   */
  from: string | null;
}

/** Where the user is. One object, so that each navigation step is a plain function from one state to the next. */
export interface Navigation {
  mode: AppMode;
  /**
   * Whether the page has checked that its first mode isn't switched off. It only checks this once, because a screen
   * that is switched off later stays open until the user leaves it.
   */
  isModeJudged: boolean;
  project: string | null;
  card: string | null;
  subView: SubView;
  scopeTab: ScopeTab | null;
  /** The branch that the Git screen should open. Null for the branch that is checked out. */
  gitBranch: string | null;
  area: Area;
  isTerminalOpen: boolean;
  activeTerminal: string | null;
  isWizardOpen: boolean;
  /** The settings dialog of the project board, and the tab to open. Null while it is closed. */
  settings: { tab?: string } | null;
  /** Whether the settings dialog of the other modes is open. */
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

/**
 * Resets the area and closes the settings, otherwise both would open again when the user returns to the project board.
 */
export function switchMode(at: Navigation, mode: AppMode): Navigation {
  return { ...at, area: "tasks", mode, settings: null, isModeSettingsOpen: false };
}

export function openArea(at: Navigation, area: Area): Navigation {
  return { ...at, mode: "dev", project: null, card: null, area };
}

export function showAllProjects(at: Navigation): Navigation {
  return { ...at, project: null, card: null, activeTerminal: null, subView: "board" };
}

/**
 * Selects a project in the sidebar. If a card was open, replaces it by `workingCard`, which is a card of the new
 * project. If that is null, the board shows.
 */
export function selectProject(at: Navigation, project: string, workingCard: string | null): Navigation {
  if (at.project === project) return at;
  const card = at.card === null ? null : workingCard;
  return { ...at, project, card, activeTerminal: null, subView: "board" };
}

export function openProject(at: Navigation, project: string): Navigation {
  return { ...switchMode(at, "dev"), project, card: null, activeTerminal: null, subView: "board" };
}

export function openCard(at: Navigation, project: string, card: string): Navigation {
  // Leave the inbox, because it hides the sidebar, which should be next to a project's cards.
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
  // Close an open card, because it covers the view. On other screens, the key must not close it unseen.
  const card = at.mode === "dev" ? null : at.card;
  return { ...at, card, subView: next, scopeTab: subView === "scope" ? null : at.scopeTab, gitBranch: null };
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
