/*
 * Picks the form for a manual step by the step's key; a key without its own branch falls through
 * to the general sign-off form. The forms report through callbacks, which add the step's idx and
 * pass the input on to the shared calls. Those promises can be dropped with void, because a failed
 * call ends up as the error text that the dialog shows.
 */
import { scannedForms } from "../../../../common/deploy/forms.js";
import type { DeployRun, DeployStep } from "../../../../common/deploy/records.js";
import { ConfirmFormsForm } from "../forms/confirm-forms-form.js";
import { InboxConfirmForm } from "../forms/inbox-confirm-form.js";
import { SignOffForm } from "../forms/sign-off-form.js";
import type { StepFormProps } from "../forms/step-form.js";
import { WordpressDeploysLauncher } from "../forms/wordpress-deploys-launcher.js";
import { nothingToConfirmText } from "../rules/run-rules.js";
import type { RunCalls } from "./run-calls.js";

interface ManualStepProps extends StepFormProps {
  run: DeployRun;
  step: DeployStep;
  site: { platform?: string | null; repoPath?: string | null };
  calls: RunCalls;
}

/** The form for a step that waits for the user. */
export function ManualStep({ run, step, site, calls, ...form }: ManualStepProps) {
  const { idx, key } = step;
  if (key === "confirm-forms") {
    // Sign-off fields are plain strings, so the list of forms travels as JSON in a single field.
    return (
      <ConfirmFormsForm
        {...form}
        scanned={scannedForms(run)}
        onConfirm={(forms) => void calls.signOff(idx, { forms: JSON.stringify(forms) })}
        onWrongRecipient={(page) => void calls.rejectForms(idx, page)}
      />
    );
  }
  if (key === "confirm-inbox") {
    // The real domain matters here because the text is shown. A text comes back only while the
    // step is pending; otherwise the form appears.
    const nothing = nothingToConfirmText(step, run.steps, run.domain);
    if (nothing !== null) return <p className="text-muted">{nothing}</p>;
    return (
      <InboxConfirmForm
        {...form}
        steps={run.steps}
        onConfirm={(confirmedWith) => void calls.signOff(idx, { confirmedWith })}
      />
    );
  }
  // A site without a platform also counts as not WordPress, so its build step gets the launcher
  // above the form.
  return (
    <>
      {key === "build" && site.platform !== "wordpress" && (
        <WordpressDeploysLauncher
          runId={run.id}
          repoPath={site.repoPath}
          registryEntryId={run.options.registryEntryId}
        />
      )}
      <SignOffForm
        {...form}
        step={step}
        // The DNS step isn't signed off. The server checks by itself whether the domain already leads to the new host.
        onSignOff={(fields) => void (key === "dns" ? calls.moveOn(idx) : calls.signOff(idx, fields))}
      />
    </>
  );
}
