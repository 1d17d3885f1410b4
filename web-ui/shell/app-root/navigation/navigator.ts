import type { BoardSearchRequest } from "../../../board/board-view.js";
import type { AppMode } from "../../app-modes.js";
import { isCompatibilityMode } from "../../terminal/compatibility-mode.js";
import { focusTerminalSoon } from "../../terminal/terminal-focus.js";
import { confirmDiscardUnsaved } from "../../unsaved-files.js";
import type { Area, CardRequest, Navigation } from "./navigation.js";
import * as steps from "./navigation.js";

type Change = (step: (at: Navigation) => Navigation) => void;

export type Navigator = ReturnType<typeof createNavigator>;

/** Whether selecting a terminal also expands the panel. Not in Safari, where the page would jump. */
const mayUnfoldTerminal = !isCompatibilityMode();

/** Creates the functions with which the sidebar, the bar and the screens navigate. */
export function createNavigator(change: Change) {
  const set = (part: Partial<Navigation>) => change((at) => ({ ...at, ...part }));

  /** Navigates only if there are no unsaved changes, or if the user agrees to discard them. */
  async function guarded(step: (at: Navigation) => Navigation): Promise<void> {
    // Applies the step to the state after the user's answer, because the page may have changed during the question.
    if (await confirmDiscardUnsaved()) change(step);
  }

  return {
    switchMode: (mode: AppMode) => change((at) => steps.switchMode(at, mode)),
    switchModeGuarded: (mode: AppMode) => void guarded((at) => steps.switchMode(at, mode)),
    openAreaGuarded: (area: Area) => void guarded((at) => steps.openArea(at, area)),
    showArea: (area: Area) => set({ area }),

    // The board's own bar calls the following functions. They don't ask about unsaved changes, because no editor can be
    // open next to that bar.
    switchToVoxbury: () => change((at) => steps.switchMode(at, "dev")),
    switchToCoworker: () => set({ mode: "coworker" }),
    switchToFocus: () => set({ mode: "focus" }),
    switchToLab: () => set({ mode: "lab" }),
    switchToStudio: () => set({ mode: "studio" }),
    switchToSites: () => set({ mode: "sites" }),
    switchToPage: (mode: AppMode) => set({ mode }),
    openInbox: () => change((at) => steps.openArea(at, "inbox")),
    openSuggestions: () => change((at) => steps.openArea(at, "suggestions")),
    openAdmin: () => change((at) => steps.openArea(at, "admin")),

    selectProject: (project: string, workingCard: string | null) =>
      change((at) => steps.selectProject(at, project, workingCard)),
    openProject: (project: string) => void guarded((at) => steps.openProject(at, project)),
    showAllProjects: () => change(steps.showAllProjects),
    leaveProject: (project: string) =>
      change((at) => (at.project === project ? steps.showAllProjects(at) : at)),
    openCard: (project: string, card: string) => change((at) => steps.openCard(at, project, card)),
    selectCard: (card: string) => set({ card }),
    closeCard: () => set({ card: null }),
    showOnBoard: (card: string) => set({ card, subView: "board" }),
    showOutOfScope: () => set({ card: null, scopeTab: "out-of-scope", subView: "scope" }),
    showBoard: () => set({ subView: "board" }),
    showBranch: (branch: string) => change((at) => steps.showBranch(at, branch)),
    leaveScope: () => set({ subView: "board", scopeTab: null }),
    toggleGit: () => change((at) => steps.toggleSubView(at, "git")),
    toggleMemory: () => change((at) => steps.toggleSubView(at, "memory")),
    toggleScope: () => change((at) => steps.toggleSubView(at, "scope")),

    /** If `isAutomatic` is set, a collapsed panel stays collapsed, because the user didn't ask for the terminal. */
    selectTerminal: (taskId: string, isAutomatic = false) =>
      change((at) => steps.selectTerminal(at, taskId, mayUnfoldTerminal && !isAutomatic)),
    showTerminalOf: (project: string, taskId: string) => {
      change((at) => steps.showTerminalOf(at, project, taskId, mayUnfoldTerminal));
      // Focus the terminal, because the user asked for it. A terminal that appears together with its board doesn't take
      // the focus by itself.
      focusTerminalSoon(taskId);
    },
    toggleTerminal: () => change((at) => ({ ...at, isTerminalOpen: !at.isTerminalOpen })),

    openWizard: () => set({ isWizardOpen: true }),
    closeWizard: () => set({ isWizardOpen: false }),
    awaitProject: (id: string, scope: boolean) => change((at) => steps.awaitProject(at, id, scope)),

    openSettings: (tab?: string) => set({ settings: { tab } }),
    closeSettings: () => set({ settings: null }),
    openModeSettings: () => set({ isModeSettingsOpen: true }),
    closeModeSettings: () => set({ isModeSettingsOpen: false }),

    requestCard: (request: CardRequest) => void guarded((at) => steps.requestCard(at, request)),
    requestNewCard: (slug: string, initialValues: object) =>
      void guarded((at) => steps.requestNewCard(at, { slug, initialValues, n: Date.now() })),
    forgetNewCard: () => set({ newCard: null }),
    /**
     * Ends a search. It applies only once, so that the board shows all cards again when the user returns from a card.
     */
    forgetSearch: (search: BoardSearchRequest) =>
      change((at) => (at.search === search ? { ...at, search: null } : at)),

    openCoworkItem: (coworkItem: string) =>
      void guarded((at) => steps.switchMode({ ...at, coworkItem }, "coworker")),
    forgetCoworkItem: () => set({ coworkItem: null }),
    openSiteUpdate: (siteUpdate: string) =>
      void guarded((at) => steps.switchMode({ ...at, siteUpdate }, "coworker")),
    forgetSiteUpdate: () => set({ siteUpdate: null }),
    openDesign: (design: string) => void guarded((at) => steps.switchMode({ ...at, design }, "studio")),
    showDesign: (design: string) => set({ design }),
    setSitesTab: (sitesTab: string) => set({ sitesTab }),
  };
}
