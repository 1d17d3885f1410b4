/*
 * Shows tick boxes for how a card's agent run is handled. They keep no state of their own: each
 * box shows the value in `card`, and a change goes to `edits.choose` with just the changed field,
 * so the box follows once the card is updated.
 */
import { useId } from "react";
import { runsOnClaude } from "../../../common/agent-ids.js";
import { TickBox } from "../../kit/tick-box.js";
import type { CardFieldsProps } from "./card-fields.js";

/**
 * The optional settings count as off when the card has no value for them. The permissions box is
 * shown only if `runsOnClaude` accepts the card.
 */
export function BehaviorFields({ open: { edits }, card }: CardFieldsProps) {
  return (
    <fieldset className="flex min-w-0 flex-col gap-1">
      <legend className="mb-1.5 text-label font-medium text-muted">Auto Review</legend>
      <Check
        label="Move to Review when idle"
        isOn={card.autoReview}
        onChange={(autoReview) => edits.choose({ autoReview })}
      />
      <Check
        label="Auto-commit progress"
        isOn={card.autoCommit ?? false}
        onChange={(autoCommit) => edits.choose({ autoCommit })}
      />
      {runsOnClaude(card) && (
        <Check
          isRisky
          label="Skip permission prompts: Claude runs commands and changes files without asking"
          isOn={card.dangerouslySkipPermissions ?? false}
          onChange={(dangerouslySkipPermissions) => edits.choose({ dangerouslySkipPermissions })}
        />
      )}
    </fieldset>
  );
}

interface CheckProps {
  label: string;
  isOn: boolean;
  /**
   * Only colours the label as a warning. It doesn't ask the user to confirm.
   */
  isRisky?: boolean;
  onChange: (isOn: boolean) => void;
}

function Check({ label, isOn, isRisky, onChange }: CheckProps) {
  // Ties the label to its box, with an id that stays unique when several checks are on the page.
  const id = useId();
  return (
    <div className="flex min-h-7 items-center gap-2">
      <TickBox id={id} checked={isOn} onChange={({ target }) => onChange(target.checked)} />
      <label htmlFor={id} className={isRisky ? "cursor-pointer text-warn" : "cursor-pointer"}>
        {label}
      </label>
    </div>
  );
}
