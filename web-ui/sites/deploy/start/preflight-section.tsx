/*
 * Displays the results of the access checks, the steps they block and a button to repeat them. It
 * holds no state: the caller runs the checks and works out the blocked steps. Checks and a failure
 * can be shown together, so older results stay readable when a repeat fails.
 */
import type { DeployCheck } from "../../../../common/deploy/records.js";
import { Button } from "../../../kit/button.js";
import { Failure } from "../../../kit/failure.js";
import type { BlockedStep } from "../rules/playbooks.js";

/**
 * A full Record, so a new check status doesn't compile until it has a colour here.
 */
const statusClasses: Record<DeployCheck["status"], string> = {
  passed: "text-done",
  failed: "text-blocked",
  unknown: "text-muted",
};

interface PreflightSectionProps {
  /**
   * Undefined until a first answer arrives. An empty array counts as an answer and ends the
   * "Checking…" text.
   */
  checks: readonly DeployCheck[] | undefined;
  /** The reason why there are no checks, or no newer ones. */
  failure: string | null;
  /**
   * Each entry names a step and the checks that it needs.
   */
  blocked: readonly BlockedStep[];
  /**
   * True only while a requested repeat runs. It disables the button but leaves the present results
   * in place.
   */
  isChecking: boolean;
  onCheckAgain: () => void;
}

/** Shows whether the user and this machine have all access that the run needs. */
export function PreflightSection(props: PreflightSectionProps) {
  const { checks, failure, blocked, isChecking, onCheckAgain } = props;
  return (
    <section aria-label="Pre-flight" className="flex flex-col gap-2">
      <div className="flex items-center gap-3">
        <h3 className="font-semibold">Pre-flight</h3>
        <Button type="button" size="sm" disabled={isChecking} onClick={onCheckAgain}>
          Check again
        </Button>
      </div>
      <Failure>{failure}</Failure>
      {!checks && !failure && <p className="text-muted">Checking…</p>}
      {checks && (
        <ul className="flex flex-col gap-1">
          {checks.map((check) => (
            <li key={check.key} className="flex gap-2">
              <span className={`w-16 shrink-0 ${statusClasses[check.status]}`}>{check.status}</span>{" "}
              <span className="min-w-0 wrap-anywhere">{checkText(check)}</span>
            </li>
          ))}
        </ul>
      )}
      {blocked.length > 0 && (
        <div>
          <p>These steps are blocked until the failed checks pass:</p>
          <ul className="list-disc pl-5">
            {blocked.map(({ key, title, by }) => (
              <li key={key}>
                {title} (needs {by.join(", ")})
              </li>
            ))}
          </ul>
        </div>
      )}
    </section>
  );
}

/**
 * Names whom to ask only for a failed check. A failed "DNS" check without detail, granted by
 * "Ops", gives "DNS · Ask: Ops".
 */
function checkText({ label, detail, status, grantedBy }: DeployCheck): string {
  const whom = status === "failed" && grantedBy ? `Ask: ${grantedBy}` : "";
  return [label, detail, whom].filter(Boolean).join(" · ");
}
