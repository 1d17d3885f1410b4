/*
 * Shows the outcome of a run that creates Google Ads campaigns. `useAdsRun` follows the run, and
 * `readBuildResult` turns its output into the lists on screen. The parts don't exclude each other:
 * progress, a failure and the campaigns created so far can all show at once, so a run that broke
 * off still tells what now exists in the account.
 */
import {
  type BuiltCampaign,
  isPaused,
  mayHaveCreated,
  readBuildResult,
} from "../../../common/ads/build-result.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Modal } from "../../kit/modal.js";
import type { ItemViewProps } from "../item-views.js";
import { JobProgress } from "../jobs/job-progress.js";
import { requestOf } from "../jobs/job-view.js";
import { Section } from "../section.js";
import { ListSection } from "./result-parts.js";
import { useAdsRun } from "./use-ads-run.js";

/** Shows what a build has created, even if it failed halfway. */
export function AdsBuildResult({ item, onClose }: Pick<ItemViewProps, "item" | "onClose">) {
  const { live, output, isRunning, lost, problem } = useAdsRun(item);
  // The output can report a problem of its own, apart from one with the run. Below, the run's
  // problem comes first and this one shows only if there is none.
  const { built, skipped, remaining, notes, problem: ownProblem } = readBuildResult(output);
  // Needed only for the message about a lost run. It is empty if the request names no account.
  const { accountId = "" } = requestOf(item);
  // If the server no longer knows the run, don't show its error. It would tell the user to start again, which could
  // create everything twice.
  const failure = lost !== null ? mayHaveCreated(accountId) : (problem ?? ownProblem);
  // Also true for an empty list, but the heading that uses it appears only if at least one
  // campaign was created. A single campaign that isn't paused is enough to drop the claim that
  // nothing is being spent.
  const areAllPaused = built.every(isPaused);
  const footer = <DialogFooter onCancel={onClose} cancelLabel="Close" />;
  return (
    <Modal open title={item.title} size="reading" onClose={onClose} footer={footer}>
      <div className="flex flex-col gap-5">
        {isRunning && (
          <JobProgress live={live}>
            Creating the campaigns, paused. This drives the Ads UI a screen at a time, so it takes a few
            minutes.
          </JobProgress>
        )}
        {failure && (
          <div role="alert" className="flex flex-col gap-1 rounded-card border border-blocked/40 p-4">
            <p className="font-semibold">It did not finish.</p>
            <p className="max-w-[80ch] wrap-anywhere">{failure}</p>
          </div>
        )}
        {built.length > 0 && (
          <Section title={areAllPaused ? "Created — all paused, spending nothing" : "Created"}>
            <ul className="flex flex-col gap-3">
              {built.map((campaign, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: two campaigns can have the same name, and none moves.
                <BuiltItem key={at} campaign={campaign} />
              ))}
            </ul>
          </Section>
        )}
        <ListSection title="Not created" texts={skipped} />
        <ListSection title="Still yours to do" texts={remaining} isNumbered />
        <ListSection title="Before you enable them" texts={notes} />
      </div>
    </Modal>
  );
}

/**
 * Shows one created campaign with its ad groups. The status stands out in the warning colour
 * unless the campaign is paused, because only a paused one is sure to spend nothing.
 */
function BuiltItem({ campaign }: { campaign: BuiltCampaign }) {
  const { name, dailyBudget, status, campaignId, adGroups } = campaign;
  // A count that wasn't reported shows as "?", while a reported 0 stays 0. A group "Shoes" with 12
  // keywords and no ad count gives "Shoes (12 keywords, ? ads)".
  const groups = adGroups.map(
    (group) => `${group.name} (${group.keywords ?? "?"} keywords, ${group.ads ?? "?"} ads)`,
  );
  return (
    <li className="wrap-anywhere">
      <p>
        <span className="font-semibold">{name}</span>
        <span className={isPaused(campaign) ? "text-muted" : "text-warn"}>
          {[dailyBudget, status].filter(Boolean).map((text) => ` · ${text}`)}
        </span>
      </p>
      <p className="text-label text-muted">{campaignId ? `id ${campaignId}` : "id not recorded"}</p>
      {groups.length > 0 && <p className="text-muted">{groups.join(" · ")}</p>}
    </li>
  );
}
