/*
 * Chooses the view for a Google Ads run by the `kind` in its request. A plan or a review starts
 * with its result, and `onTryAgain` swaps that for the form, filled from what was asked.
 */
import { useState } from "react";
import type { ItemViewProps } from "../item-views.js";
import type { Asked } from "../jobs/asked.js";
import { requestOf } from "../jobs/job-view.js";
import { AdsBuildResult } from "./ads-build-result.js";
import { AdsPerformanceForm } from "./ads-performance-form.js";
import { AdsPlanResult } from "./ads-plan-result.js";
import { AdsReviewResult } from "./ads-review-result.js";
import { AdsSetupForm } from "./ads-setup-form.js";

/** Shows a Google Ads run: a build, a plan or a review. */
export function AdsItemView({ item, onClose }: Pick<ItemViewProps, "item" | "onClose">) {
  const { kind } = requestOf(item);
  const [asked, ask] = useState<Asked | null>(null);
  // Null while the result shows. Going back clears `asked`, which brings the result up again.
  const again = asked && { asked, onBack: () => ask(null), onClose };
  // Gets no `onTryAgain`, so a build can't be repeated from its result.
  if (kind === "ads-build") return <AdsBuildResult item={item} onClose={onClose} />;
  if (kind === "ads-setup") {
    if (again) return <AdsSetupForm {...again} />;
    return <AdsPlanResult item={item} onClose={onClose} onTryAgain={ask} />;
  }
  // Any other kind is treated as a review.
  if (again) return <AdsPerformanceForm {...again} />;
  return <AdsReviewResult item={item} onClose={onClose} onTryAgain={ask} />;
}
