/*
 * What the card's screen hands to its sections. Each is a component (or hook) of that name in a file of its own, and
 * is mounted by way of `card-places.tsx`:
 *
 *   sections/   CardAttachments, CardScopeSuggestion, CardAssigneesField, CardDependencies, useOpenDesignForCard
 *   comments/   CardComments, ReviewThreadsPanel, FeedbackCardBar
 *   changes/    CardDiffPanel
 *   console/    ConsoleUtilities
 *
 * A section reads its own data. The card itself is read and changed by `useCard` alone.
 */

export interface CardSectionProps {
  /** The project's id or slug: every procedure takes either. */
  slug: string;
  cardId: string;
}

export interface CardAttachmentsProps extends CardSectionProps {
  /** The card came from an e-mail, whose pictures can be fetched. */
  fromEmail: boolean;
}

export interface CardScopeSuggestionProps extends CardSectionProps {
  cardTitle: string;
  onOpenScope: () => void;
}

export interface CardAssigneesFieldProps {
  slug: string;
  /** Names, separated by commas. Shows a change at once, before the server has it. */
  value: string;
  teamworkTicketId: number | undefined;
  onSave: (value: string) => void;
}

export interface OpenDesign {
  open: () => void;
  busy: boolean;
  /** Several designs belong to the card, and the user has to choose. Empty otherwise. */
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
  /** A revision session works on the design now. */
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
  /** Where the card's own work is, if not in the folder whose changes are shown. */
  workBranch: string | null;
  /** Missing where the Git screen has no branches to show. */
  onOpenBranch?: (branch: string) => void;
}

export interface ConsoleUtilitiesProps {
  slug: string;
  /** Whether the panel that holds the terminal is open. */
  expanded: boolean;
  /** Where the strip sits in its positioned parent, in pixels from the top. */
  top: number;
  onExpand: () => void;
}
