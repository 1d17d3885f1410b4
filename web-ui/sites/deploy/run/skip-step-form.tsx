/*
 * A small form that collects a reason and passes it on. The text belongs to the caller: each
 * keystroke goes out through one callback and comes back as a prop, so the caller can keep or
 * clear it.
 */
import { Button } from "../../../kit/button.js";
import { Input } from "../../../kit/input.js";
import type { StepFormProps } from "../forms/step-form.js";

const SKIP_REASON_MAX = 500;

interface SkipStepFormProps extends Pick<StepFormProps, "isBusy"> {
  reason: string;
  onType: (reason: string) => void;
  onSkip: (reason: string) => void;
  onKeep: () => void;
}

/** Asks for the reason before a step is skipped, so that colleagues know it too. */
export function SkipStepForm({ reason, isBusy, onType, onSkip, onKeep }: SkipStepFormProps) {
  // Only the trimmed text is tested and sent, while the field keeps what was typed. "   " counts
  // as empty, and " no DNS " is sent as "no DNS".
  const given = reason.trim();
  return (
    <form
      aria-label="Skip"
      className="flex flex-wrap items-center gap-2"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and reload the page.
        event.preventDefault();
        if (given && !isBusy) onSkip(given);
      }}
    >
      <span className="min-w-0 flex-1 basis-56">
        <Input
          autoFocus
          aria-label="Skip reason"
          placeholder="Why is this step skipped?"
          maxLength={SKIP_REASON_MAX}
          value={reason}
          onChange={({ target }) => onType(target.value)}
        />
      </span>
      <span className="flex gap-1.5">
        <Button type="submit" size="sm" variant="primary" disabled={isBusy || !given}>
          Skip step
        </Button>
        <Button type="button" size="sm" variant="ghost" onClick={onKeep}>
          Keep step
        </Button>
      </span>
    </form>
  );
}
