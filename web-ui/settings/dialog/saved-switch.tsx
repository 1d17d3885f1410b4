import { Failure } from "../../kit/failure.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { Switch, type SwitchProps } from "../../kit/switch.js";

export interface SavedSwitchProps extends Omit<SwitchProps, "onChange"> {
  /**
   * Saves the setting. Must not resolve before `checked` has the new value, because the switch can be used again then.
   */
  onSave: (isOn: boolean) => Promise<unknown>;
}

/** A switch that saves at once. If the server refuses the change, its message is shown below the switch. */
export function SavedSwitch({ onSave, disabled, ...rest }: SavedSwitchProps) {
  const { error, isSaving, choose } = useSavedChoice(onSave);
  return (
    <div>
      <Switch {...rest} disabled={disabled || isSaving} onChange={choose} />
      <Failure className="mt-1 pl-12 text-label">{error}</Failure>
    </div>
  );
}
