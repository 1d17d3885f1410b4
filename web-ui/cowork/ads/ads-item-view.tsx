import type { ItemViewProps } from "../item-views.js";
import { requestOf } from "../jobs/job-view.js";
import { AdsBuildResult } from "./ads-build-result.js";
import { AdsPlanResult } from "./ads-plan-result.js";
import { AdsReviewResult } from "./ads-review-result.js";

/** A run in Google Ads. */
export function AdsItemView({ item, onClose }: Pick<ItemViewProps, "item" | "onClose">) {
  const { kind } = requestOf(item);
  if (kind === "ads-setup") return <AdsPlanResult item={item} onClose={onClose} />;
  if (kind === "ads-build") return <AdsBuildResult item={item} onClose={onClose} />;
  return <AdsReviewResult item={item} onClose={onClose} />;
}
