/*
 * Renders one step of a deploy run and decides which controls it offers: retry, skip or the manual
 * form. These decisions are derived on each render from the run, the step and the calls under way.
 * The component itself stores only whether the skip form is open and whether somebody else
 * finished the step first. Unsent text is kept under a key made from the run and the step, which
 * ties the skip form, the manual form and the overtaken notice together.
 */
import { useEffect, useState } from "react";
import type { DeployRun, DeployStep } from "../../../../common/deploy/records.js";
import { isStepDone } from "../../../../common/deploy/step-rules.js";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { forgetStepTexts, hasStepTexts, stepTextsKey, useStepText } from "../forms/step-form.js";
import { afterStepsDone, dnsRecordGroups, isFinal, leftOutFiles } from "../rules/run-rules.js";
import { stepStateLabel, stepTime } from "../rules/run-texts.js";
import { DnsRecords } from "./dns-records.js";
import { ManualStep } from "./manual-step.js";
import type { RunCalls } from "./run-calls.js";
import { SkipStepForm } from "./skip-step-form.js";
import { UserPart } from "./user-part.js";

/**
 * Partial, because the other statuses fall back to the muted colour where this is read.
 */
const stateClasses: Partial<Record<DeployStep["status"], string>> = {
  passed: "text-done",
  failed: "text-blocked",
};

interface StepRowProps {
  run: DeployRun;
  step: DeployStep;
  site: { platform?: string | null; repoPath?: string | null };
  /**
   * Passed in rather than read here, because the label and the offer to retry depend on the time.
   */
  now: number;
  calls: RunCalls;
}

/** One step of a run, with its state and what the user can do about it. */
export function StepRow({ run, step, site, now, calls }: StepRowProps) {
  const { idx, title, kind, status, output } = step;
  const textKey = stepTextsKey(run.id, idx);
  const isActive = run.status === "active";
  // Covers moving the run on as well as skipping, so that neither is started from this row while
  // the other is under way.
  const isBusy = calls.isMoving || calls.isUnderWay("skip");
  const { label, retry } = stepStateLabel(step, now);
  // Needs all steps of the run, not just this one. A step with DNS records also keeps its output
  // visible below, whatever its status.
  const groups = dnsRecordGroups(step, run.steps);
  const leftOut = leftOutFiles(step);

  // A step is over when it is done or when its state is final. Both end the manual form and the
  // offer to skip.
  const isOver = isStepDone(step) || isFinal(step);
  const isManual = kind === "manual";
  // The manual form appears only once the steps that this one depends on allow it, so a later
  // manual step shows no form yet.
  const waitsForPerson = isActive && isManual && !isOver && afterStepsDone(step, run.steps);
  // A failed step that isn't final can be skipped while the run is active. The same step can't be
  // skipped while it is running, because only pending and failed qualify.
  const isSkippable = isActive && step.skippable && !isOver && (status === "pending" || status === "failed");
  const [reason, typeReason] = useStepText(textKey, "skip");
  // The initial value counts only on the first render: a reason left from earlier opens the form
  // again, and later typing doesn't affect it.
  const [isSkipping, setSkipping] = useState(reason !== "");
  // Waits while the user's own call is under way, so that a step which finishes during that call
  // isn't put down to somebody else straight away.
  const wasOvertaken = useOvertaken(textKey, isOver && !isBusy);
  return (
    // The row itself can have the focus, because its last control disappears when the step is done.
    <li tabIndex={-1} aria-label={title} className="focus-inset flex gap-3 py-3">
      <span className="digits w-5 shrink-0 text-right text-faint">{idx + 1}</span>
      <div className="flex min-w-0 flex-1 flex-col gap-3">
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
          <span className="min-w-0 font-medium wrap-anywhere">{title}</span>
          <span className={stateClasses[status] ?? "text-muted"}>{label}</span>
          <StepFacts step={step} />
          {isActive && retry && !isManual && !isFinal(step) && (
            <Button
              type="button"
              size="sm"
              className="-my-1"
              disabled={isBusy}
              onClick={() => void calls.moveOn(idx)}
            >
              Retry
            </Button>
          )}
          {isSkippable && !isSkipping && (
            <Button
              type="button"
              size="sm"
              variant="ghost"
              className="-my-1 ml-auto"
              onClick={() => setSkipping(true)}
            >
              Skip
            </Button>
          )}
        </div>
        {wasOvertaken && (
          <p role="status" className="text-warn">
            {step.actorName || "Somebody else"} has done this step meanwhile.
          </p>
        )}
        {output && (status === "failed" || status === "running" || groups.length > 0) && (
          <pre
            className={classNames(
              "max-h-96 overflow-y-auto font-mono text-label whitespace-pre-wrap wrap-anywhere",
              status !== "failed" && "text-muted",
            )}
          >
            {output}
          </pre>
        )}
        {leftOut.length > 0 && (
          <p className="text-warn wrap-anywhere">
            Pages link to files that can't be published: {leftOut.join(", ")}
          </p>
        )}
        {groups.map(([hostname, records]) => (
          <DnsRecords key={hostname} hostname={hostname} records={records} />
        ))}
        {isSkippable && isSkipping && (
          <SkipStepForm
            reason={reason}
            isBusy={isBusy}
            onType={typeReason}
            onSkip={(given) => void calls.skip(idx, given)}
            onKeep={() => {
              // Clear the text as well as closing the form. A reason left behind would open the
              // form again when the row is next mounted.
              typeReason("");
              setSkipping(false);
            }}
          />
        )}
        {waitsForPerson && (
          <UserPart>
            <ManualStep run={run} step={step} site={site} textKey={textKey} isBusy={isBusy} calls={calls} />
          </UserPart>
        )}
      </div>
    </li>
  );
}

/** Whether a colleague has completed the step while the user had unsent text in its form. Also deletes that text. */
function useOvertaken(textKey: string, isOver: boolean): boolean {
  // Never set back to false, so the notice stays for as long as the row is mounted, even though
  // the text that caused it is gone.
  const [wasOvertaken, setOvertaken] = useState(false);
  useEffect(() => {
    // Unsent text is the sign that the user was still working on the step. This has to be tested
    // before the texts are deleted.
    if (!isOver || !hasStepTexts(textKey)) return;
    forgetStepTexts(textKey);
    setOvertaken(true);
  }, [textKey, isOver]);
  return wasOvertaken;
}

function StepFacts({ step }: { step: DeployStep }) {
  const { actorName, attempts, skipReason } = step;
  // False for zero attempts, so the filter below drops it. One gives "1 attempt", three give "3
  // attempts".
  const tries = attempts > 0 && `${attempts} ${attempts === 1 ? "attempt" : "attempts"}`;
  // Drops missing facts before joining, so no stray separators appear. With no facts left, nothing
  // is rendered.
  const facts = [actorName, stepTime(step), tries, skipReason].filter(Boolean);
  if (facts.length === 0) return null;
  return <span className="min-w-0 text-label text-muted wrap-anywhere">{facts.join(" · ")}</span>;
}
