/*
 * Draws the wizard's steps as a numbered list in which the current one is highlighted and the
 * earlier ones have a check mark.
 */
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";

interface StepIndicatorProps {
  /**
   * The names must differ, because each one is also its item's React key.
   */
  steps: readonly string[];
  /** The index of the current step. */
  current: number;
}

/**
 * Indexes start at 0 but labels at 1: with `current` 2, the third step is highlighted and the
 * first two are checked.
 */
export function StepIndicator({ steps, current }: StepIndicatorProps) {
  return (
    <ol aria-label="Steps" className="flex items-center gap-2 text-label">
      {steps.map((step, index) => (
        <li
          key={step}
          aria-current={index === current ? "step" : undefined}
          className={classNames(
            "flex items-center gap-1.5 not-first:before:mr-0.5 not-first:before:text-faint not-first:before:content-['·'/'']",
            index === current ? "font-semibold text-accent" : "text-muted",
          )}
        >
          {index < current && <Icon name="check" className="size-3! text-done" />}
          {`${index + 1} ${step}`}
        </li>
      ))}
    </ol>
  );
}
