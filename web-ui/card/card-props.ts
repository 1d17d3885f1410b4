/*
 * The props that the card's screen passes to its sections. Each section is a component or hook with a file of its own,
 * and is exported by `web-ui/card/card-sections.tsx`:
 *
 * - `sections/`: CardAttachments, CardScopeSuggestion, CardAssigneesField, CardDependencies, useOpenDesignForCard
 * - `comments/`: CardComments, ReviewThreadsPanel, FeedbackCardBar
 * - `changes/`: CardDiffPanel
 * - `console/`: ConsoleUtilities
 *
 * Each section loads its own data. The card itself comes from `useCard`, which also saves most changes to it.
 */

export interface CardSectionProps {
  /** The project's id or slug. Every procedure accepts both. */
  slug: string;
  cardId: string;
}

export interface CardAttachmentsProps extends CardSectionProps {
  /** Whether the card was created from an e-mail, so that its images can be fetched. */
  fromEmail: boolean;
}

export interface CardScopeSuggestionProps extends CardSectionProps {
  cardTitle: string;
  onOpenScope: () => void;
}

export interface CardAssigneesFieldProps {
  slug: string;
  /** The assignees' names, separated by commas. Includes changes that the server doesn't have yet. */
  value: string;
  teamworkTicketId: number | undefined;
  onSave: (value: string) => void;
}

export interface OpenDesign {
  open: () => void;
  busy: boolean;
  /** The designs that the user can choose from, if several belong to the card. Otherwise empty. */
  choices: readonly DesignChoice[];
  clearChoices: () => void;
}

export interface DesignChoice {
  designId: string;
  label?: string | null;
}

export interface ReviewThreadsPanelProps {
  projectSlug: string;
  designCardId: string;
  version: number;
  clientSlug: string;
  /** Called when an agent has started to revise the design. */
  onApplied: () => void;
}

export interface FeedbackCardBarProps {
  designCardId: string;
  applying: boolean;
  resuming: boolean;
  resolving: boolean;
  onApply: (mode: "fresh" | "resume") => void;
  onResolve: () => void;
}

export interface CardDiffPanelProps {
  slug: string;
  taskId: string;
  /** The branch with the card's own work. Null if the card has no branch of its own. */
  workBranch: string | null;
  /** Shows a branch on the Git screen. Missing if that screen can't show the card's branch. */
  onOpenBranch?: (branch: string) => void;
}

export interface ConsoleUtilitiesProps {
  slug: string;
  /** Whether the panel that contains the terminal is open. */
  expanded: boolean;
  /** The distance in pixels from the top of the positioned parent to the strip of notes and clips. */
  top: number;
  onExpand: () => void;
}
