/*
 * Offers to create a plan's campaigns in the account and shows how the latest attempt stands. A
 * click leads to a question, and after a yes to one call to the server, followed by a refresh of
 * the items and a toast. The box learns the outcome from the item list, where a build names its
 * plan in fromPlan. One key per plan item ties the running call to the disabled button.
 */
import type { AdsSetupPlan } from "../../../common/ads/setup-plan.js";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type CoworkItem, refreshCowork, useCoworkItems } from "../../shell/cowork/cowork-items.js";
import { dayTimeText } from "../../shell/dates.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { openCoworkItem } from "../../shell/window-events.js";
import { requestOf } from "../jobs/job-view.js";

/**
 * Shared by runOnceAtATime, useIsUnderWay and the error toast. If their texts differed, the button
 * would not notice a start in progress.
 */
const start = (itemId: string) => `ads build ${itemId}`;

/** Returns the question that the user has to confirm before an agent creates the campaigns. */
export function pausedBuildQuestion({ campaigns, accountName, accountId }: AdsSetupPlan): string {
  // Budgets are free text, so they are joined and not added up: "$30/day + $20/day". Campaigns
  // without one are skipped, and if none has any, the question refers to the plan.
  const budgets = campaigns.map(({ dailyBudget }) => dailyBudget).filter(Boolean);
  const money = budgets.length > 0 ? budgets.join(" + ") : "the budgets in the plan";
  return `Create ${campaigns.length} campaign(s) in ${accountName} (${accountId}), paused, at ${money}?\n\nThey will not spend until you enable them, and nothing already in the account is changed.`;
}

async function confirmPausedBuild(itemId: string, plan: AdsSetupPlan, isAgain: boolean): Promise<void> {
  const options = { title: "Build it in the account", confirmLabel: "Create them paused" };
  const twice = isAgain
    ? "\n\nWhat an earlier build has created stays, so the account may have these campaigns twice."
    : "";
  // The confirmation comes first, so cancelling starts nothing and does not mark the item as under
  // way.
  if (await confirmDialog(pausedBuildQuestion(plan) + twice, options))
    await runOnceAtATime(start(itemId), () => build(itemId));
}

async function build(itemId: string): Promise<void> {
  try {
    await server.ads.startBuild.mutate({ itemId });
  } catch (error) {
    const reason = errorSentence(error, "Try again.");
    showToast(`Could not start the build: ${reason}`, "error", { sticky: true, key: start(itemId) });
    // Ends here so that a failed start is not followed by the refresh and the success message.
    return;
  }
  // Not awaited, so the message does not wait for the list. The refresh is what brings the new
  // build into view.
  void refreshCowork();
  showToast("Building the campaigns, paused. Nothing will spend until you enable them.", "success");
}

export function BuildPausedBox({ item, plan }: { item: CoworkItem; plan: AdsSetupPlan }) {
  const isStarting = useIsUnderWay(start(item.id));
  // The newest items come first, so this finds the latest build.
  const last = useCoworkItems().data?.find((other) => requestOf(other).fromPlan === item.id);
  // The build's own item may have been archived, but the plan remembers when the build started.
  const startedAt = item.links?.buildStartedAt;
  // True after a failed attempt too, since that may have created some campaigns. It turns on the
  // warning about having them twice.
  const wasBuilt = last !== undefined || typeof startedAt === "string";
  // isStarting covers the call to the server, and the status of the build's item covers the work
  // after it.
  const isBuilding = isStarting || last?.status === "working";
  return (
    <section className="flex flex-col items-start gap-3 rounded-card border border-accent/40 bg-accent-soft p-4">
      <h3 className="font-semibold">Build it in the account</h3>
      <p className="max-w-[80ch]">
        Creates the campaigns below <strong>paused</strong>, with their budgets set and spending nothing.
        Nothing that already exists is edited. You enable them in the Ads UI once you have looked at the real
        thing.
      </p>
      {last && (
        <p className="flex flex-wrap items-center gap-2">
          {isBuilding
            ? "Being built."
            : `${last.status === "failed" ? "Tried" : "Built"} on ${dayTimeText(last.createdAt)}.`}
          <Button type="button" size="sm" onClick={() => openCoworkItem(last.id)}>
            Open
          </Button>
        </p>
      )}
      {!last && typeof startedAt === "string" && <p>A build was started on {dayTimeText(startedAt)}.</p>}
      <Button
        type="button"
        variant={wasBuilt ? "ghost" : "primary"}
        disabled={isBuilding || item.status === "working"}
        onClick={() => void confirmPausedBuild(item.id, plan, wasBuilt)}
      >
        {isBuilding ? "Building…" : wasBuilt ? "Build it again" : "Build it (paused)"}
      </Button>
    </section>
  );
}
