/*
 * Derives one dialog from three sources: the run, the site's history and the site's other active
 * runs. A click on the run button goes through the shared calls, which put the returned run into
 * the page cache and then invalidate the run queries, so fresh data decides again what is offered.
 * Steps that go on without the user take a separate path, the automatic check. Cancelling,
 * restoring and stopping the hosting first wait in a question until the user confirms.
 */
import { useState } from "react";
import type { DeployRun, DeployStep } from "../../../../common/deploy/records.js";
import { nextStep, waitsForPerson } from "../../../../common/deploy/step-rules.js";
import { Button } from "../../../kit/button.js";
import { ConfirmDialog } from "../../../kit/confirm-dialog.js";
import { ExternalLink } from "../../../kit/external-link.js";
import { Failure } from "../../../kit/failure.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Modal } from "../../../kit/modal.js";
import { ReadState } from "../../../shell/read-state.js";
import { isAddingForms, NOTHING_TYPED } from "../forms/forms-draft.js";
import { formsDrafts, stepTextsKey } from "../forms/step-form.js";
import {
  canRestore,
  firstOpenStep,
  hasLiveHosting,
  hasLiveLease,
  isLiveHostingRun,
  liveUrlOfRun,
  needsAutoAdvance,
} from "../rules/run-rules.js";
import { runState, runSummary } from "../rules/run-texts.js";
import { useActiveRuns } from "../use-active-runs.js";
import { useRunCalls } from "./run-calls.js";
import { RunHistory } from "./run-history.js";
import { StepRow } from "./step-row.js";
import { useAutoAdvance, useRun, useTimeOfClaims } from "./use-run.js";
import { focusUserPart } from "./user-part.js";

interface RunDialogProps {
  site: { id: string; name: string; platform?: string | null; repoPath?: string | null };
  runId: string;
  onClose: () => void;
}

/**
 * "cancel" acts on this run, while "restore" and "retire" act on the whole site. "retire" belongs
 * to the button labelled "Stop hosting".
 */
type Question = "cancel" | "restore" | "retire";

/** Shows how the deploy of a site proceeds, and lets the user run its next steps on this machine. */
export function RunDialog({ site, runId, onClose }: RunDialogProps) {
  const { run: read, runs: history } = useRun(site.id, runId);
  const run = read.data;
  // Until the history has loaded, the list is empty, so nothing can be restored yet.
  const runs = history.data ?? [];
  const now = useTimeOfClaims(run);
  const calls = useRunCalls(site.id, runId);
  const { answer } = calls;
  // An answer counts only while the run's state text is the same as when it was given. If it was
  // given at "active, Passed, Pending" and the last step passes, the text becomes "active, Passed,
  // Passed" and the old message disappears. An expired lease has the same effect, because
  // "Running" turns into "Interrupted".
  const refusal = run && answer?.state === runState(run, now) ? answer : null;
  const message = refusal?.message;
  const next = run && nextStep(run, now, refusal?.idx);
  // This run is left out because its own data is checked beside these. While the active runs are
  // loading, the list is empty.
  const others = useActiveRuns().data?.filter(({ id, siteId }) => siteId === site.id && id !== runId) ?? [];

  const open = run && firstOpenStep(run);
  // Hooks have to run on every render, so -1 fills in for the idx when no step is open.
  const forms = useDraft(formsDrafts, stepTextsKey(runId, open?.idx ?? -1), NOTHING_TYPED);
  // While the user adds forms that the scan missed, the step must not pass by itself.
  const isAdding = isAddingForms(forms.value);
  // The idx is null when the run waits for the user, has ended or hasn't loaded. The check itself
  // does nothing while "next" is in progress, and "next" in turn waits for a check that has
  // already begun.
  useAutoAdvance(run && open && needsAutoAdvance(run) && !isAdding ? open.idx : null, calls.lookAgain);

  const isActive = run?.status === "active";
  // Hosting counts as live if a production run in the history succeeded, or if this run has passed
  // go-live but is still active.
  const isHosted = hasLiveHosting(runs) || isLiveHostingRun(run);
  // The run may still be undefined here, which the lease check skips. A live lease in another run
  // of the site blocks stopping the hosting too.
  const isWorkedOn = hasLiveLease([run, ...others], now);
  // A step started from this dialog counts as well, since its lease may not have reached the
  // page's data yet.
  const isStopping = calls.isUnderWay("stop hosting") || calls.isUnderWay("next");
  // These conditions decide both whether an action can be asked for and whether an open question
  // may stay, so the two can't disagree.
  const isPossible: Record<Question, boolean> = {
    cancel: isActive && !calls.isUnderWay("cancel"),
    restore: isHosted && canRestore(runs) && !calls.isUnderWay("restore"),
    retire: isHosted && !isWorkedOn && !isStopping,
  };
  const [asked, ask] = useState<Question | null>(null);
  // Close the question if its action is no longer possible, for example because a colleague has started a deploy.
  if (asked && !isPossible[asked]) ask(null);
  // The state set above takes effect only in the next render, and "asked" keeps its old value in
  // this one, so the condition is tested again.
  const question = asked && isPossible[asked] ? questions[asked] : null;
  // Closing the question first doesn't lose the choice: "asked" is the value of the render that
  // created this function.
  const confirm = () => {
    ask(null);
    if (asked === "cancel") void calls.cancel();
    if (asked === "restore") void calls.restore();
    if (asked === "retire") void calls.stopHosting();
  };

  return (
    <Modal
      open
      size="lg"
      title={run ? `${site.name} · ${runSummary(run)}` : site.name}
      onClose={onClose}
      footer={
        <>
          {isActive && (
            <Button
              type="button"
              variant="ghost"
              className="mr-auto -ml-3.5"
              disabled={!isPossible.cancel}
              onClick={() => ask("cancel")}
            >
              Cancel run
            </Button>
          )}
          <Button type="button" variant="ghost" onClick={onClose}>
            Close
          </Button>
          {isActive && next && (
            <NextButton
              next={next}
              obstacle={obstacleTo(next, run, isAdding)}
              isBusy={calls.isMoving}
              onRun={(idx) => void calls.moveOn(idx)}
            />
          )}
        </>
      }
    >
      <div className="flex flex-col gap-4 pb-2">
        {/* The messages stay visible while the user scrolls, because the button or field that they are about may be far down. */}
        <div
          className={
            calls.error || message
              ? "sticky -top-4 z-1 -mx-5 -mt-4 flex max-h-40 shrink-0 flex-col gap-2 overflow-y-auto border-b border-hairline bg-surface-1 px-5 py-3"
              : "contents"
          }
        >
          <Failure className="whitespace-pre-line">{calls.error}</Failure>
          <p role="status" className={message ? "whitespace-pre-line wrap-anywhere" : "sr-only"}>
            {message}
          </p>
        </div>
        <ReadState query={read} waiting="Loading…">
          {(shown) => {
            // Null until the go-live step has passed with a host name, so no link appears before
            // that. It can appear while later steps are still open.
            const url = liveUrlOfRun(shown);
            return (
              <>
                {url && (
                  <p>
                    Live at{" "}
                    <ExternalLink href={url} className="sentence-link wrap-anywhere">
                      {url}
                    </ExternalLink>
                  </p>
                )}
                <ol aria-label="Steps" className="divide-y divide-hairline border-y border-hairline">
                  {shown.steps.map((step) => (
                    <StepRow key={step.idx} run={shown} step={step} site={site} now={now} calls={calls} />
                  ))}
                </ol>
              </>
            );
          }}
        </ReadState>
        {isHosted && (
          <div className="flex flex-wrap gap-2">
            {canRestore(runs) && (
              <Button type="button" size="sm" disabled={!isPossible.restore} onClick={() => ask("restore")}>
                Restore previous version
              </Button>
            )}
            <Button
              type="button"
              size="sm"
              disabled={isStopping}
              obstacle={isWorkedOn ? "A step of the site's deploy is running." : null}
              onClick={() => ask("retire")}
            >
              Stop hosting
            </Button>
          </div>
        )}
        <section aria-label="History" className="flex flex-col gap-2">
          <h3 className="font-medium">History</h3>
          <ReadState query={history}>{(list) => <RunHistory runs={list} />}</ReadState>
        </section>
      </div>
      {question && (
        <ConfirmDialog
          title={question.title(site.name)}
          message={question.message}
          confirmLabel={question.confirmLabel}
          cancelLabel="Back"
          onCancel={() => ask(null)}
          onConfirm={confirm}
        />
      )}
    </Modal>
  );
}

function obstacleTo(next: DeployStep | string, run: DeployRun, isAdding: boolean): string | null {
  // The order matters: a text in place of a step is already the obstacle, and only a real step can
  // be tested further. Forms being added come before the general hint, so the user reads the more
  // specific reason.
  if (typeof next === "string") return next;
  if (isAdding) return "Confirm the recipients first, or remove the forms that you added.";
  return waitsForPerson(next, run) ? `Your next step: ${next.title}.` : null;
}

interface NextButtonProps {
  /**
   * A text means that no step can run now, and it says why.
   */
  next: DeployStep | string;
  obstacle: string | null;
  isBusy: boolean;
  onRun: (idx: number) => void;
}

/** The button names the next step, because some steps switch a domain or start a bill. */
function NextButton({ next, obstacle, isBusy, onRun }: NextButtonProps) {
  // With an obstacle there is no step, so the label falls back to "Run next" and a click runs
  // nothing.
  const step = typeof next === "string" || obstacle ? null : next;
  return (
    <Button
      type="button"
      variant="primary"
      // The width is fixed, because "Close" could otherwise move under the pointer of a user who clicks twice.
      className="w-80"
      disabled={isBusy}
      obstacle={obstacle}
      onClickCapture={({ currentTarget }) => {
        // The capture phase comes before the button's ordinary click handler, so a click on a
        // blocked button can lead the user to the part of the dialog that needs them.
        if (obstacle) focusUserPart(currentTarget.closest("[role=dialog]"));
      }}
      onClick={() => step && onRun(step.idx)}
    >
      {step ? `Run next: ${step.title}` : "Run next"}
    </Button>
  );
}

/**
 * The record type demands an entry for each kind of question, so a new kind without texts doesn't
 * compile. Titles are functions because some contain the site's name.
 */
const questions: Record<
  Question,
  { title: (name: string) => string; message: string; confirmLabel: string }
> = {
  cancel: {
    title: () => "Cancel this run?",
    message: "The run stops. Steps already done stay done.",
    confirmLabel: "Cancel the run",
  },
  restore: {
    title: (name) => `Restore the previous version of ${name}?`,
    message: "The production hostname points back at the version it served before the last deploy.",
    confirmLabel: "Restore",
  },
  retire: {
    // Confirming doesn't guarantee the stop: the call first asks the server for live leases, and
    // if it finds one, the site stays online and the reason appears as the dialog's error.
    title: (name) => `Stop hosting ${name}?`,
    message:
      "The site goes offline, its hostnames are removed, hosting billing ends and the site is retired.",
    confirmLabel: "Stop hosting",
  },
};
