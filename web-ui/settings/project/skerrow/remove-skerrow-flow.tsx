/*
 * Lets the user check what a removal would change, and then carry it out. Both steps call the same
 * procedure, with `apply` false for the check and true for the removal. Each answer replaces the
 * outcome in the shared context, from which the plan, the result text and the second button are
 * drawn.
 */
import { use } from "react";
import { Button } from "../../../kit/button.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { longCall, rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import type { ProjectGroupProps } from "../groups.js";
import { changeLines, KeptRemoval, planSummary, removalText } from "./removal.js";

/** Removes Skerrow, an old memory tool, from a repository. Its knowledge is moved into the team's memory first. */
export default function RemoveSkerrowFlow({ project: { id, name } }: ProjectGroupProps) {
  const [{ plan, text }, setOutcome] = use(KeptRemoval);
  const cache = rpc.useUtils();
  const removal = useAction(rpc.project.removeSkerrow, {
    trpc: longCall,
    failureText: "Could not read the project",
    // `apply` comes from the request and `applied` from the answer. A check clears the earlier
    // result text. A removal that was refused shows its reason, but no toast.
    onDone(result, { apply }) {
      setOutcome({ plan: result.plan, text: apply ? removalText(result) : null });
      if (result.applied) showToast("Skerrow removed from this project.", "success");
      // The installed status may have changed, so the cached one must not be used any longer.
      return cache.project.skerrowStatus.invalidate();
    },
  });
  const remove = async () => {
    const question = `Remove Skerrow from "${name}"? Its knowledge is migrated to the brain first, and everything changed is backed up, but the .skerrow directory is then deleted from the repository.`;
    // Nothing is sent unless the user confirms, because this call changes the repository.
    if (await confirmDialog(question, { title: "Remove Skerrow", confirmLabel: "Remove", danger: true }))
      removal.run({ slug: id, apply: true });
  };
  // Empty until a check has returned a plan. The removal button needs at least one line, so the
  // user sees the changes before being able to start them.
  const lines = plan ? changeLines(plan) : [];
  return (
    <div className="flex flex-col items-start gap-3">
      {plan && (
        <div>
          <p>{planSummary(plan)}</p>
          <ul className="mt-1 text-muted wrap-anywhere">
            {[...lines, ...plan.leftAlone.map((entry) => `Left for you: ${entry}`)].map((line) => (
              <li key={line}>- {line}</li>
            ))}
          </ul>
        </div>
      )}
      {text && (
        <p role="status" className="wrap-anywhere">
          {text}
        </p>
      )}
      <div className="flex flex-wrap gap-2">
        <Button
          type="button"
          size="sm"
          disabled={removal.isBusy}
          onClick={() => removal.run({ slug: id, apply: false })}
        >
          {removal.isBusy ? "Checking..." : "Check what would be removed"}
        </Button>
        {lines.length > 0 && (
          <Button type="button" size="sm" disabled={removal.isBusy} onClick={() => void remove()}>
            Migrate and remove
          </Button>
        )}
      </div>
    </div>
  );
}
