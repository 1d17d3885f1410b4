import { type FormEvent, useId, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { tabStops } from "../../kit/hold-tab.js";
import { Modal } from "../../kit/modal.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { BriefStepFields } from "./brief-step-fields.js";
import { MARKETING_PLAN_STEPS } from "./brief-steps.js";
import { useKeptBrief } from "./kept-briefs.js";
import { briefOf, canLeaveStep, EMPTY_BRIEF, isComplete } from "./plan-brief.js";

interface MarketingPlanBriefProps {
  onClose: () => void;
  /** The item whose plan is requested again. Its brief is stored apart from that for a new plan. */
  item?: CoworkItem;
}

/** Asks, step by step, for what an agent needs to know before it writes a marketing plan. */
export function MarketingPlanBrief({ onClose, item }: MarketingPlanBriefProps) {
  const [initial] = useState(() => (item ? briefOf(item.input) : EMPTY_BRIEF));
  const kept = useKeptBrief(item?.id ?? "new", initial);
  const { brief, isStarting } = kept;
  const [step, setStep] = useState(0);
  const isShown = useIsShown();
  const form = useId();
  const content = useFocusOnStep(step);
  const isLast = step === MARKETING_PLAN_STEPS.length - 1;
  const canGoOn = canLeaveStep(brief, step);

  const goOn = (event: FormEvent) => {
    event.preventDefault();
    if (canGoOn && !isLast) setStep(step + 1);
  };
  const generate = async () => {
    if ((await kept.start()) && isShown()) onClose();
  };
  const footer = (
    <DialogFooter onBack={step > 0 ? () => setStep(step - 1) : undefined} onCancel={onClose}>
      <UnsavedMark draft={kept.draft} />
      {isLast ? (
        <Button
          key="generate"
          type="button"
          variant="primary"
          disabled={!isComplete(brief) || isStarting}
          // Ignore the second click of a double click on "Next", because it ends up on this button.
          onClick={({ detail }) => detail < 2 && void generate()}
        >
          {isStarting ? "Generating..." : "Generate plan"}
        </Button>
      ) : (
        <Button key="next" type="submit" form={form} variant="primary" disabled={!canGoOn}>
          Next
        </Button>
      )}
    </DialogFooter>
  );
  const fields = <BriefStepFields step={step} kept={kept} />;
  return (
    <Modal
      open
      title="Marketing plan"
      size={step === 0 ? "xl" : "lg"}
      // The same height for all steps, so that "Next" stays under the pointer.
      className="h-[min(85vh,41rem)]"
      onClose={onClose}
      footer={footer}
    >
      <form id={form} className="flex flex-col gap-5" onSubmit={goOn}>
        <StepHeader step={step} />
        <div ref={content}>
          {step === 0 ? <ChipPreviewLayout chipId="marketing-plan">{fields}</ChipPreviewLayout> : fields}
        </div>
      </form>
    </Modal>
  );
}

function StepHeader({ step }: { step: number }) {
  return (
    <header className="flex flex-wrap items-center justify-between gap-3">
      <h3 className="text-label font-semibold tracking-wide text-muted uppercase">
        {MARKETING_PLAN_STEPS[step]?.title}
      </h3>
      <span className="flex items-center gap-1.5">
        <span className="sr-only">
          Step {step + 1} of {MARKETING_PLAN_STEPS.length}
        </span>
        {MARKETING_PLAN_STEPS.map(({ title }, index) => (
          <span
            key={title}
            aria-hidden="true"
            className={classNames(
              "h-1.5 rounded-pill transition-all",
              index === step ? "w-4 bg-accent" : "w-1.5 bg-hairline-strong",
            )}
          />
        ))}
      </span>
    </header>
  );
}

/**
 * Focuses the first field of the next step, so that keyboard users can type on at once. When the dialog opens, it sets
 * the focus itself.
 */
function useFocusOnStep(step: number) {
  const content = useRef<HTMLDivElement>(null);
  const shown = useRef(step);
  useLayoutEffect(() => {
    if (shown.current === step) return;
    shown.current = step;
    if (content.current) tabStops(content.current)[0]?.focus();
  }, [step]);
  return content;
}
