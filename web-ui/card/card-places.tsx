import type { ComponentType } from "react";
import { showToast } from "../kit/toast-store.js";
import type * as Props from "./card-props.js";

/*
 * Where the screen takes its sections from. One that is built is a line here:
 *
 *   export { CardAttachments } from "./sections/card-attachments.js";
 *
 * or, when it is shown only now and then, `onDemand(() => import("./changes/card-diff-panel.js")…)`.
 */

const Nothing = () => null;

export const CardAttachments: ComponentType<Props.CardAttachmentsProps> = Nothing;
export const CardScopeSuggestion: ComponentType<Props.CardScopeSuggestionProps> = Nothing;
export const CardAssigneesField: ComponentType<Props.CardAssigneesFieldProps> = Nothing;
export const CardDependencies: ComponentType<Props.CardSectionProps> = Nothing;
export const CardComments: ComponentType<Props.CardSectionProps> = Nothing;
export const ReviewThreadsPanel: ComponentType<Props.ReviewThreadsPanelProps> = Nothing;
export const FeedbackCardBar: ComponentType<Props.FeedbackCardBarProps> = Nothing;
export const CardDiffPanel: ComponentType<Props.CardDiffPanelProps> = Nothing;
export const ConsoleUtilities: ComponentType<Props.ConsoleUtilitiesProps> = Nothing;

export function useOpenDesignForCard(_cardId: string): Props.OpenDesign {
  const text = "The design is not on this machine yet: the card's worktree is gone and it is not published.";
  return { open: () => showToast(text, "error"), busy: false, choices: [], clearChoices: () => {} };
}
