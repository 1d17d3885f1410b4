import { skipToken } from "@tanstack/react-query";
import { rpc } from "../../kit/rpc.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import type { Asked } from "../jobs/asked.js";
import { jobPolling, jobViewOf, liveJobId } from "../jobs/job-view.js";

export interface AdsRunProps {
  item: CoworkItem;
  onClose: () => void;
  onTryAgain: (asked: Asked) => void;
}

/**
 * Returns the status and the result of a Google Ads run. Until the item has the result, takes it from the server's
 * report on the run.
 */
export function useAdsRun(item: CoworkItem) {
  const jobId = liveJobId(item);
  const live = rpc.ads.review.useQuery(jobId ? { jobId } : skipToken, jobPolling);
  return { live, output: item.output ?? live.data?.result, ...jobViewOf(item, live) };
}

/** Returns an item's title without the words that all titles of its kind start with, such as "Google Ads · ". */
export function nameIn(title: string, beginning: string): string {
  return title.startsWith(beginning) ? title.slice(beginning.length) : title;
}
