import type { RpcInputs } from "../kit/rpc.js";

export interface EnhancePromptButtonProps {
  value: string;
  onChange: (text: string) => void;
  kind: RpcInputs["coworker"]["enhancePrompt"]["kind"];
  disabled?: boolean;
  undoDisabled?: boolean;
  onPendingChange?: (isPending: boolean) => void;
}

/** Has an agent rewrite the text of a prompt field, and takes that back. */
export function EnhancePromptButton(_: EnhancePromptButtonProps) {
  return null;
}
