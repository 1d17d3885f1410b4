/*
 * Chooses what a plan item shows from its status and output: the finished plan, the brief form, or
 * one dialog that carries either progress or the error. A failed item can go on in two ways, by
 * changing the brief or by repeating the request, and both ask for the kept brief under the item's
 * id. A finished item has its output parsed once and can open the presentation builder next to its
 * dialog. The plan itself is never changed here: after image work or a visit to the builder the
 * cowork list is refreshed.
 */
import { useMemo, useState } from "react";
import { readPlan } from "../../../common/cowork/plans/read-plan.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import type { ItemViewProps } from "../item-views.js";
import { useStudioGate } from "../presentation/paid-work.js";
import { PresentationBuilder } from "../presentation/presentation-builder.js";
import { useKeptBrief } from "./kept-briefs.js";
import { MarketingPlanBrief } from "./marketing-plan-brief.js";
import { briefOf, isComplete } from "./plan-brief.js";
import { PlanDocument } from "./plan-document.js";

type Props = Pick<ItemViewProps, "item" | "onClose">;

/** Shows a marketing plan: its progress, its error, or the finished plan. */
export function MarketingPlanResult({ item, onClose }: Props) {
  const { status, output, title, error } = item;
  // Nothing here sets this back, so closing the form closes the whole item instead of returning to
  // the error.
  const [isChanging, setChanging] = useState(false);
  const hasFailed = status === "failed";
  // Output alone is not enough, because an item that is working or has failed may carry some; it
  // then shows its progress or error.
  if (output && status !== "working" && !hasFailed) return <ReadyPlan item={item} onClose={onClose} />;
  if (isChanging) return <MarketingPlanBrief item={item} onClose={onClose} />;
  const footer = (
    <DialogFooter onCancel={onClose} cancelLabel="Close">
      {hasFailed && (
        <>
          <Button type="button" onClick={() => setChanging(true)}>
            Change the inputs
          </Button>
          <TryAgain item={item} onClose={onClose} />
        </>
      )}
    </DialogFooter>
  );
  return (
    <Modal open title={title || "Marketing plan"} size="lg" onClose={onClose} footer={footer}>
      {hasFailed ? (
        <div role="alert" className="rounded-card border border-blocked/40 p-4 wrap-anywhere">
          <p className="font-semibold">This plan failed.</p>
          <p>{error || "No error detail was recorded."}</p>
        </div>
      ) : (
        <p role="status" className="flex items-center gap-2 text-muted">
          <Spinner />
          Building your marketing plan... this can take a few minutes.
        </p>
      )}
    </Modal>
  );
}

/**
 * Requests the plan again without changes, because most plans fail for reasons outside of their brief, such as a
 * restart.
 */
function TryAgain({ item, onClose }: Props) {
  // Read once on mount, so a later change of the item's input does not replace the starting brief.
  const [initial] = useState(() => briefOf(item.input));
  const { brief, start, isStarting } = useKeptBrief(item.id, initial);
  const isShown = useIsShown();
  const tryAgain = async () => {
    // The request can outlast this button, so whether it is still shown is asked after the wait. A
    // falsy result leaves the dialog open.
    if ((await start()) && isShown()) onClose();
  };
  return (
    <Button
      type="button"
      variant="primary"
      disabled={!isComplete(brief) || isStarting}
      onClick={() => void tryAgain()}
    >
      Try again
    </Button>
  );
}

function ReadyPlan({ item, onClose }: Props) {
  // Opening the builder renders this again; the memo avoids parsing the same output a second time.
  const plan = useMemo(() => readPlan(item.output), [item.output]);
  const [isPresenting, setPresenting] = useState(false);
  const title = plan.title || item.title || "Marketing plan";
  const footer = (
    <DialogFooter onCancel={onClose} cancelLabel="Close">
      <PlanImages itemId={item.id} status={plan.imagesStatus} />
      <Button type="button" variant="primary" onClick={() => setPresenting(true)}>
        {plan.publishedUrl ? "Presentation" : "Build presentation"}
      </Button>
    </DialogFooter>
  );
  return (
    <>
      <Modal open title={title} size="lg" onClose={onClose} footer={footer}>
        <PlanDocument plan={plan} />
      </Modal>
      {isPresenting && (
        <PresentationBuilder
          itemId={item.id}
          planTitle={title}
          onClose={() => {
            // Only the builder goes away, and the plan stays open underneath. The refresh runs on
            // without being awaited.
            setPresenting(false);
            void refreshCowork();
          }}
        />
      )}
    </>
  );
}

function PlanImages({ itemId, status }: { itemId: string; status: string | undefined }) {
  const gate = useStudioGate();
  const generate = useAction(rpc.coworker.generatePlanImages, { onDone: refreshCowork });
  // Replacing the button while images are generated prevents a second request from here. A failed
  // or unset status falls through to the button.
  if (status === "generating") {
    return (
      <span role="status" className="flex items-center gap-2 text-muted">
        <Spinner />
        Generating images...
      </span>
    );
  }
  if (status === "ready") return null;
  return (
    <Button
      type="button"
      disabled={generate.isBusy || gate.loading}
      obstacle={
        gate.on || gate.loading
          ? null
          : gate.reason || "Pictures need a design studio, which is not connected."
      }
      onClick={() => generate.run({ itemId })}
    >
      {status === "failed" ? "Retry images" : "Generate images"}
    </Button>
  );
}
