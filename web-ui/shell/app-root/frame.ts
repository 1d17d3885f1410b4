import type { AppMode } from "../app-modes.js";
import type { Area } from "./navigation/navigation.js";

/*
 * The props that `AppRoot` passes to the sidebar, the bar and the notifications. They identify a project by its id,
 * which the server's procedures call `slug`.
 */

export interface ProjectSidebarProps {
  activeProject: string | null;
  /** The id of the open card. If none is open, the id of the card whose terminal is active. */
  activeTaskId: string | null;
  onSelectProject: (projectId: string) => void;
  onAddProject: () => void;
  onShowGlobalInbox: () => void;
  onNavigateToTask: (projectId: string, taskId: string) => void;
}

/** The bar above the project's board. */
export interface DevHeaderProps {
  slug: string | null;
  /** Whether a board or All Projects is open. */
  isHome: boolean;
  /** The area that shows instead of a project. Null if a project is open. */
  area: Area | null;
  /** The header shows the settings dialog, but `AppRoot` decides whether it is open. */
  settingsOpen: boolean;
  settingsInitialTab?: string;
  onOpenSettings: (tab?: string) => void;
  onCloseSettings: () => void;
  /** Opens a card of this project. */
  onOpenTask: (taskId: string) => void;
  onSwitchToVoxbury: () => void;
  onSwitchToCoworker: () => void;
  onSwitchToFocus: () => void;
  onSwitchToLab: () => void;
  onSwitchToStudio: () => void;
  onSwitchToSites: () => void;
  onSwitchToPage: (mode: AppMode) => void;
  onOpenSuggestions: () => void;
  onOpenInbox: () => void;
  /** Missing if the user isn't allowed to open the administration. */
  onOpenAdmin?: () => void;
}

/**
 * The numbers next to the screens' names: the active sessions for `dev`, and for the others how many things wait for
 * the user. Null if that isn't known, in which case no number shows.
 */
export interface AttentionCounts {
  dev: number;
  coworker: number | null;
  inbox: number | null;
  sites: number | null;
}

export interface TopNavProps {
  mode: AppMode;
  /** In the mode "dev", the area that shows instead of a project. Null if a project is open. */
  area?: Area | null;
  counts: AttentionCounts;
  slug?: string | null;
  onMode: (mode: AppMode) => void;
  onOpenInbox: () => void;
  onOpenSuggestions: () => void;
  /** Missing if the user isn't allowed to open the administration. */
  onOpenAdmin?: () => void;
  onOpenSettings: () => void;
}

export interface NavBarCustomizerProps {
  canOpenAdmin: boolean;
  className?: string;
}

/** The state of each card's session, by card id. */
export type SessionStates = Readonly<Record<string, { state: string; needsInput?: boolean }>>;

export interface SessionNotificationsOptions {
  /** The sessions of the selected project. Undefined until they are loaded. */
  sessions: SessionStates | undefined;
  titleOf: (taskId: string) => string | Promise<string>;
  /** Opens the card when the user clicks its notification. */
  open: (taskId: string) => void;
  /** Whether the selected project is the Cowork project. */
  inCowork: boolean;
  /** The sessions of the Cowork project, unless that is the selected one. Undefined until they are loaded. */
  coworkSessions: SessionStates | undefined;
  coworkTitleOf: (taskId: string) => string | Promise<string>;
  openCowork: (taskId: string) => void;
}
