/*
 * Maps chip names to the dialogs that replace the standard form, and defines the props those
 * dialogs receive. Each dialog's module is imported on demand, so its code isn't part of the
 * initial load. The map is partial: a lookup can give undefined, and the caller must handle that.
 */
import type { ComponentType } from "react";
import { dialogOnDemand } from "../shell/on-demand.js";
import type { Asked } from "./jobs/asked.js";

export interface ChipScreenProps {
  onBack: () => void;
  onClose: () => void;
  /**
   * Receives the id of the started item. `AskedFormProps` leaves it out, so forms with those props
   * have to show their outcome themselves, as the conversion audit does.
   */
  onStarted: (itemId: string) => void;
}

/** The props of a form that can also show the request of a failed run again. */
export interface AskedFormProps extends Pick<ChipScreenProps, "onBack" | "onClose"> {
  /**
   * Missing when the form is opened for a new run, as it is from `chipScreens`.
   */
  asked?: Asked;
}

/** The dialogs of chips that have their own screen, by the names in `CHIP_SCREEN_VIEWS`. */
export const chipScreens: Partial<Record<string, ComponentType<ChipScreenProps>>> = {
  redirects: dialogOnDemand(() =>
    import("./redirects/redirects-workflow.js").then((file) => file.RedirectsWorkflow),
  ),
  "gsc-review": dialogOnDemand(() =>
    import("./search/gsc-review-form.js").then((file) => file.GscReviewForm),
  ),
  "classify-pages": dialogOnDemand(() =>
    import("./search/classify-pages-form.js").then((file) => file.ClassifyPagesForm),
  ),
  "plan-wizard": dialogOnDemand(() =>
    import("./plans/marketing-plan-brief.js").then((file) => file.MarketingPlanBrief),
  ),
  "proposal-wizard": dialogOnDemand(() =>
    import("./proposals/proposal-intake.js").then((file) => file.ProposalIntake),
  ),
  "conversion-audit": dialogOnDemand(() =>
    import("./ads/conversion-audit-form.js").then((file) => file.ConversionAuditForm),
  ),
  "ads-performance": dialogOnDemand(() =>
    import("./ads/ads-performance-form.js").then((file) => file.AdsPerformanceForm),
  ),
  "ads-setup": dialogOnDemand(() => import("./ads/ads-setup-form.js").then((file) => file.AdsSetupForm)),
  outreach: dialogOnDemand(() =>
    import("./outbound/batch-outbound-form.js").then((file) => file.BatchOutboundForm),
  ),
};
