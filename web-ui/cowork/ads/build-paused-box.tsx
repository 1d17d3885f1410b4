import type { AdsSetupPlan } from "../../../common/ads/setup-plan.js";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type CoworkItem, refreshCowork } from "../../shell/cowork/cowork-items.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

const start = (itemId: string) => `ads build ${itemId}`;

/** What somebody agrees to who presses "Build it". */
export function pausedBuildQuestion({ campaigns, accountName, accountId }: AdsSetupPlan): string {
  const budgets = campaigns.map(({ dailyBudget }) => dailyBudget).filter(Boolean);
  const money = budgets.length > 0 ? budgets.join(" + ") : "the budgets in the plan";
  return `Create ${campaigns.length} campaign(s) in ${accountName} (${accountId}), paused, at ${money}?\n\nThey will not spend until you enable them, and nothing already in the account is changed.`;
}

async function confirmPausedBuild(itemId: string, plan: AdsSetupPlan): Promise<void> {
  const options = { title: "Build it in the account", confirmLabel: "Create them paused" };
  if (await confirmDialog(pausedBuildQuestion(plan), options))
    await onceAtATime(start(itemId), () => build(itemId));
}

async function build(itemId: string): Promise<void> {
  try {
    await server.ads.startBuild.mutate({ itemId });
  } catch (error) {
    const reason = errorSentence(error, "Try again.");
    showToast(`Could not start the build: ${reason}`, "error", { sticky: true, key: start(itemId) });
    return;
  }
  void refreshCowork();
  showToast("Building the campaigns, paused. Nothing will spend until you enable them.", "success");
}

export function BuildPausedBox({ item, plan }: { item: CoworkItem; plan: AdsSetupPlan }) {
  const isStarting = useIsUnderWay(start(item.id));
  return (
    <section className="flex flex-col items-start gap-3 rounded-card border border-accent/40 bg-accent-soft p-4">
      <h3 className="font-semibold">Build it in the account</h3>
      <p className="max-w-[80ch]">
        Creates the campaigns above <strong>paused</strong>, with their budgets set and spending nothing.
        Nothing that already exists is edited. You enable them in the Ads UI once you have looked at the real
        thing.
      </p>
      <Button
        type="button"
        variant="primary"
        disabled={isStarting || item.status === "working"}
        onClick={() => void confirmPausedBuild(item.id, plan)}
      >
        {isStarting ? "Building…" : "Build it (paused)"}
      </Button>
    </section>
  );
}
