import { onDemand } from "../shell/on-demand.js";

/*
 * Exports the sections of the card's screen. To add one, export it here.
 * Sections that aren't always shown are loaded when they are first needed, with `onDemand`.
 */

export { FeedbackCardBar } from "./comments/feedback-card-bar.js";
export { ConsoleUtilities } from "./console/console-utilities.js";
export { CardAssigneesField } from "./sections/card-assignees-field.js";
export { CardAttachments } from "./sections/card-attachments.js";
export { CardDependencies } from "./sections/card-dependencies.js";
export { CardScopeSuggestion } from "./sections/card-scope-suggestion.js";
export { useOpenDesignForCard } from "./sections/use-open-design-for-card.js";

export const CardComments = onDemand(() =>
  import("./comments/card-comments.js").then((file) => file.CardComments),
);
export const ReviewThreadsPanel = onDemand(() =>
  import("./comments/review-threads-panel.js").then((file) => file.ReviewThreadsPanel),
);
export const CardDiffPanel = onDemand(
  () => import("./changes/card-diff-panel.js").then((file) => file.CardDiffPanel),
  null,
);
