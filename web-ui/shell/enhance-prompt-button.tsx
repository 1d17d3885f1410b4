import { useEffectEvent, useRef, useState } from "react";
import { Button } from "../kit/button.js";
import { errorSentence } from "../kit/error-sentence.js";
import { Icon } from "../kit/icon.js";
import { Spinner } from "../kit/loading.js";
import { longCall, type RpcInputs, server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";

export interface EnhancePromptButtonProps {
  value: string;
  onChange: (text: string) => void;
  kind: RpcInputs["coworker"]["enhancePrompt"]["kind"];
  disabled?: boolean;
  undoDisabled?: boolean;
  onPendingChange?: (isPending: boolean) => void;
}

/** Has an agent rewrite the text of a prompt field, and takes that back. */
export function EnhancePromptButton(props: EnhancePromptButtonProps) {
  const { value, onChange, kind, disabled, undoDisabled, onPendingChange } = props;
  const [isPending, setPending] = useState(false);
  const [previous, setPrevious] = useState<string | null>(null);
  const current = useRef(value);
  current.current = value;
  // The field may have got other handlers since the click.
  const replace = useEffectEvent((text: string) => {
    setPrevious(current.current);
    onChange(text);
  });
  const tell = useEffectEvent((pending: boolean) => {
    setPending(pending);
    onPendingChange?.(pending);
  });
  const enhance = async () => {
    if (!value.trim()) {
      showToast("Write a rough prompt first", "info");
      return;
    }
    tell(true);
    try {
      replace((await server.coworker.enhancePrompt.mutate({ kind, text: value }, longCall)).text);
    } catch (error) {
      showToast(errorSentence(error, "Enhance failed"), "error");
    }
    tell(false);
  };
  return (
    <span className="flex items-center gap-1">
      {previous !== null && (
        <Button
          type="button"
          size="sm"
          variant="ghost"
          disabled={undoDisabled}
          onClick={() => {
            onChange(previous);
            setPrevious(null);
          }}
        >
          Undo
        </Button>
      )}
      <Button
        type="button"
        size="sm"
        variant="ghost"
        title="Enhance this prompt"
        disabled={disabled || isPending}
        onClick={() => void enhance()}
      >
        {isPending ? <Spinner /> : <Icon name="sparkles" />}
        {isPending ? "Enhancing…" : "Enhance"}
      </Button>
    </span>
  );
}
