/*
 * Draws the card for one feature or chip with a button that switches it for the current user.
 * featureToggleAction decides what the button says and which value it sends, and this component
 * only displays that result and passes the value to onChange.
 */
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { SwitchCard } from "../../shell/features/switch-card.js";
import { featureToggleAction } from "./toggle-action.js";

interface OwnSwitchProps {
  label: string;
  description?: string | null;
  isOnForOrg: boolean;
  /**
   * Only false means hidden. Null and undefined count as switched on.
   */
  userEnabled?: boolean | null;
  /**
   * Has no effect while there is a reason why the user can't switch, so that the reason isn't
   * shortened.
   */
  isBrief?: boolean;
  isBusy: boolean;
  onChange: (isOn: boolean) => void;
}

/** A part of the app, or a chip, that users can hide for themselves. */
export function OwnSwitch(props: OwnSwitchProps) {
  const { label, description, isOnForOrg, userEnabled, isBrief = false, isBusy, onChange } = props;
  // Without a next value the button is disabled, and the reason takes the place of the
  // description.
  const { label: action, next, reason } = featureToggleAction(isOnForOrg, { userEnabled });
  return (
    <SwitchCard
      label={label}
      isDimmed={!isOnForOrg}
      badge={isOnForOrg && userEnabled === false && <Badge>Hidden for you</Badge>}
      description={reason ?? description}
      isBrief={isBrief && !reason}
      action={
        <Button
          type="button"
          size="sm"
          aria-label={`${action}: ${label}`}
          aria-disabled={isBusy}
          disabled={next === undefined}
          onClick={() => next !== undefined && onChange(next)}
        >
          {action}
        </Button>
      }
    />
  );
}
