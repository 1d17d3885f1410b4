import { workflows } from "../workflows.js";

export interface WorkflowPickerProps {
  onPick: (key: string) => void;
  className?: string;
}

/** A button for each workflow that the organization offers. */
export function WorkflowPicker({ onPick, className }: WorkflowPickerProps) {
  return (
    <div className={className}>
      {workflows.map(({ key, label }) => (
        <button key={key} type="button" onClick={() => onPick(key)}>
          {label}
        </button>
      ))}
    </div>
  );
}
