/*
 * Renders the controls for a card's default settings and holds no state of its own. The current
 * settings come in through `value`, and a change in a control goes out through `onChange` as an
 * object with that single field. The caller has to merge it into the settings and pass the result
 * back as `value`, otherwise the change is lost.
 */
import { type CompleteCardDefaults, effortChoices, isolationChoices } from "../../../common/card-defaults.js";
import { Field } from "../field.js";
import { optionsOf, Select } from "../select.js";
import { Switch } from "../switch.js";
import { ClaudeModelSelect } from "./claude-model-select.js";

/**
 * The first item of a pair is both the key read from `value` and the key sent to `onChange`. `as
 * const` keeps these keys as literal types, so that TypeScript can check `value[name]`. The order
 * here is the order on the screen.
 */
const switches = [
  ["autoReview", "Auto-review when claude goes idle"],
  ["autoCommit", "Auto-commit progress"],
  ["planMode", "Start in plan mode"],
  ["skipPermissions", "Skip permission prompts"],
] as const;

export interface CardDefaultsFieldsProps {
  value: CompleteCardDefaults;
  /** Called with only the field that has changed. */
  onChange: (change: Partial<CompleteCardDefaults>) => void;
  disabled?: boolean;
  /** Whether to show the switch for plan mode. Defaults to true. False for cards that wouldn't get this setting. */
  hasPlanMode?: boolean;
}

/** The settings that a new card starts with: model, effort, isolation and behaviour. */
export function CardDefaultsFields(props: CardDefaultsFieldsProps) {
  const { value, onChange, disabled = false, hasPlanMode = true } = props;
  // Without plan mode the other three switches remain. `value.planMode` is only hidden, not
  // changed or reported.
  const offered = switches.filter(([name]) => hasPlanMode || name !== "planMode");
  return (
    <div className="@container flex flex-col gap-4">
      <div className="grid gap-4 @lg:grid-cols-[1fr_1fr_1.35fr]">
        <Field label="Model">
          <ClaudeModelSelect
            value={value.model}
            disabled={disabled}
            onChange={(model) => onChange({ model })}
          />
        </Field>
        <Field label="Effort Level">
          <Select
            value={value.effort}
            disabled={disabled}
            onChange={(event) => onChange({ effort: event.target.value })}
          >
            {optionsOf(effortChoices)}
          </Select>
        </Field>
        <Field label="Isolation">
          <Select
            value={value.isolation}
            disabled={disabled}
            onChange={(event) => onChange({ isolation: event.target.value })}
          >
            {optionsOf(isolationChoices)}
          </Select>
        </Field>
      </div>
      <div className="grid gap-x-6 gap-y-3 @md:grid-cols-2">
        {offered.map(([name, label]) => (
          <Switch
            key={name}
            checked={value[name]}
            label={label}
            disabled={disabled}
            onChange={(isOn) => onChange({ [name]: isOn })}
          />
        ))}
      </div>
    </div>
  );
}
