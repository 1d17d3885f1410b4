/*
 * Shows a studio item in two places: inside the studio's own dialog, and in a job frame when
 * opened from Recent work. Both poll the job through the same hook and draw the finished asset
 * with the same component. They differ in how they present progress, failures and the request.
 */
import { skipToken } from "@tanstack/react-query";
import { textOf } from "../../../common/json.js";
import { Spinner } from "../../kit/loading.js";
import { rpc } from "../../kit/rpc.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { recordOf } from "../content/output-fields.js";
import type { ItemViewProps } from "../item-views.js";
import { JobResultFrame } from "../jobs/job-result-frame.js";
import { jobPolling, jobViewOf, liveJobId, requestOf } from "../jobs/job-view.js";
import { GeneratedAsset } from "./generated-asset.js";
import { askAgain } from "./studio-work.js";

function useAssetJob(item: CoworkItem) {
  // An item without a live job id gets skipToken, so no status request is sent for it.
  const jobId = liveJobId(item);
  return rpc.coworker.assetStatus.useQuery(jobId ? { jobId } : skipToken, jobPolling);
}

/** Shows an asset and its progress inside the studio's dialog. */
export function StudioAsset({ item }: { item: CoworkItem }) {
  const live = useAssetJob(item);
  const { isRunning, lost, problem } = jobViewOf(item, live);
  // Only the newest progress line is shown. Before the first one arrives the template ends in a
  // space, which trim removes: "Generating… " becomes "Generating…".
  if (isRunning) return <Busy text={`Generating… ${live.data?.progress.at(-1) ?? ""}`.trim()} />;
  const failure = problem ?? lost;
  if (!failure) return <Asset item={item} />;
  return (
    <p role="alert" className="rounded-control bg-blocked/10 px-3 py-2 text-blocked wrap-anywhere">
      {failure}
    </p>
  );
}

function Asset({ item }: { item: CoworkItem }) {
  const url = textOf(recordOf(item.output).assetUrl);
  // An empty url makes this return an empty string, which React renders as nothing.
  return url && <GeneratedAsset url={url} ending={requestOf(item).outExt} />;
}

export function Busy({ text }: { text: string }) {
  return (
    <p aria-live="polite" className="flex items-center gap-2 py-4 text-muted">
      <Spinner />
      {text}
    </p>
  );
}

/** Shows an asset that the user opened from Recent work, with its prompt. */
export function StudioItemView({ item, onClose, onOpenWorkflow }: ItemViewProps) {
  const live = useAssetJob(item);
  const { prompt } = requestOf(item);
  const tryAgain = async () => {
    // If the request can't be read, askAgain returns false and this view stays open instead of
    // leading to a form that wasn't filled in.
    if (await askAgain(item)) onOpenWorkflow("studio");
  };
  return (
    <JobResultFrame
      title={item.title}
      item={item}
      onClose={onClose}
      live={live}
      onTryAgain={() => void tryAgain()}
    >
      <Asset item={item} />
      {prompt && prompt !== item.title && (
        <p className="max-w-[80ch] whitespace-pre-wrap wrap-anywhere text-muted">{prompt}</p>
      )}
    </JobResultFrame>
  );
}
