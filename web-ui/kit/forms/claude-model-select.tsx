import { modelLabel, selectableModels } from "../../../common/claude-models.js";
import { SearchableSelect } from "../searchable-select.js";

interface ClaudeModelSelectProps {
  /** Empty if the agent chooses the model. */
  value: string;
  onChange: (model: string) => void;
  disabled?: boolean;
}

export function ClaudeModelSelect({ value, onChange, disabled }: ClaudeModelSelectProps) {
  const listed = selectableModels.map((model) => ({ value: model.value, label: model.label }));
  // A model that isn't in the list, such as a local one, stays selected and visible.
  const isListed = !value || listed.some((option) => option.value === value);
  return (
    <SearchableSelect
      value={value || null}
      options={isListed ? listed : [{ value, label: modelLabel(value) }, ...listed]}
      placeholder="Search models…"
      emptyLabel={modelLabel("")}
      disabled={disabled}
      onChange={(model) => onChange(model ?? "")}
    />
  );
}
