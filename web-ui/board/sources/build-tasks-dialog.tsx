import type { BuildTasksInput } from "../build-tasks.js";

export interface BuildTasksDialogProps {
  slug: string;
  /** Of a run that failed. */
  initialInput?: BuildTasksInput;
  onClose: () => void;
  onSubmit: (input: BuildTasksInput) => void;
}

export function BuildTasksDialog(_: BuildTasksDialogProps) {
  return null;
}
