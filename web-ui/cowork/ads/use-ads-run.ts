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

/** Returns the status and the result of a Google Ads run. The result comes from the item as soon as the item has it. */
export function useAdsRun(item: CoworkItem) {
  const jobId = liveJobId(item);
  const live = rpc.ads.review.useQuery(jobId ? { jobId } : skipToken, jobPolling);
  return { live, output: item.output ?? live.data?.result, ...jobViewOf(item, live) };
}

/** Removes the words that all titles of this kind start with. */
export function nameIn(title: string, beginning: string): string {
  return title.startsWith(beginning) ? title.slice(beginning.length) : title;
}
