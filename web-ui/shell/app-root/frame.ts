import type { AppMode } from "../app-modes.js";
import type { Area } from "./navigation/navigation.js";

/*
 * What the root hands to the parts of the frame. Each is one component in a file of its own:
 *
 *   sidebar/project-sidebar.tsx       ProjectSidebar
 *   bar/dev-header.tsx                DevHeader
 *   bar/top-nav.tsx                   TopNav
 *   bar/nav-bar-customizer.tsx        NavBarCustomizer
 *   bar/usage-meter.tsx               UsageMeter
 *   bar/attention-counts.ts           useAttentionCounts
 *   bar/session-notifications.ts      useSessionNotifications
 *   dialogs/claude-setup-dialog.tsx   ClaudeSetupDialog
 *   dialogs/claude-upgrade-banner.tsx ClaudeUpgradeBanner, which the sidebar shows
 *   dialogs/folder-trust-host.tsx     FolderTrustHost
 *   dialogs/whats-new-check.tsx       WhatsNewCheck
 *
 * Projects are held by their id, which every procedure takes as its `slug`.
 */

export interface ProjectSidebarProps {
  activeProject: string | null;
  /** The card that the main area shows, else that of the active terminal. */
  activeTaskId: string | null;
  onSelectProject: (projectId: string) => void;
  onAddProject: () => void;
  onShowGlobalInbox: () => void;
  onNavigateToTask: (projectId: string, taskId: string) => void;
}

/** The bar above the project's board. */
export interface DevHeaderProps {
  slug: string | null;
  /** Over a board or All Projects. */
  isHome: boolean;
  /** What shows in place of a board. */
  area: Area | null;
  /** The dialog is drawn by the header; the root keeps whether it is open. */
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
  /** Missing for people who may not. */
  onOpenAdmin?: () => void;
}

/** How much waits for the user. Null: not known, which shows nothing. */
export interface AttentionCounts {
  dev: number;
  coworker: number | null;
  inbox: number | null;
  sites: number | null;
}

export interface TopNavProps {
  mode: AppMode;
  /** What shows in place of a board, in the mode of the boards. */
  area?: Area | null;
  counts: AttentionCounts;
  slug?: string | null;
  onMode: (mode: AppMode) => void;
  onOpenInbox: () => void;
  onOpenSuggestions: () => void;
  /** Missing for people who may not. */
  onOpenAdmin?: () => void;
  onOpenSettings: () => void;
}

export interface NavBarCustomizerProps {
  canOpenAdmin: boolean;
  className?: string;
}

/** By card. */
export type SessionStates = Readonly<Record<string, { state: string; needsInput?: boolean }>>;

export interface SessionNotificationsOptions {
  /** Those of the selected project; missing until they are read. */
  sessions: SessionStates | undefined;
  titleOf: (taskId: string) => string | Promise<string>;
  /** Shows the card to whoever presses its notification. */
  open: (taskId: string) => void;
  /** Whether the selected project is the Cowork project. */
  inCowork: boolean;
  /** Those of the Cowork project, while it is not the selected one. */
  coworkSessions: SessionStates | undefined;
  coworkTitleOf: (taskId: string) => string | Promise<string>;
  openCowork: (taskId: string) => void;
}
