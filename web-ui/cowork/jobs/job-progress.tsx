import type { ReactNode } from "react";
import { isWaitingLine } from "../../../common/ads/waiting.js";
import { Spinner } from "../../kit/loading.js";
import type { LiveJob } from "./job-view.js";

interface JobProgressProps {
  live: Pick<LiveJob, "data">;
  /** Says what the run is doing. */
  children: ReactNode;
}

/** Shows what a run has reported so far, and that it is still running. */
export function JobProgress({ live, children }: JobProgressProps) {
  const isWaiting = isWaitingLine(live.data?.progress.at(-1));
  return (
    <div className="flex flex-col gap-2">
      {live.data && live.data.progress.length > 0 && (
        <p className="whitespace-pre-wrap wrap-anywhere text-muted">{live.data.progress.join("\n")}</p>
      )}
      <p className="flex items-baseline gap-2">
        <Spinner />
        <span>{isWaiting ? "Waiting to start." : children}</span>
      </p>
    </div>
  );
}
