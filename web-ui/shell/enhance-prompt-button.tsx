/*
 * Sends the text of a prompt field to the server and hands the rewritten text to `useRewriting`,
 * which also supplies the undo and tells whether a request is under way. The component keeps no
 * state itself, and the text stays with the caller.
 */
import { Button } from "../kit/button.js";
import { errorSentence } from "../kit/error-sentence.js";
import { Icon } from "../kit/icon.js";
import { Spinner } from "../kit/loading.js";
import { longCall, type RpcInputs, server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { useRewriting } from "./rewriting.js";

export interface EnhancePromptButtonProps {
  /** The field's name for `useRewriting`. */
  field: string;
  value: string;
  onChange: (text: string) => void;
  /**
   * Derived from the server's input type, so a kind that the server doesn't accept fails to
   * compile.
   */
  kind: RpcInputs["coworker"]["enhancePrompt"]["kind"];
  disabled?: boolean;
}

/** Lets an agent rewrite the text of a prompt field. The user can undo that. */
export function EnhancePromptButton({ field, value, onChange, kind, disabled }: EnhancePromptButtonProps) {
  const { isUnderWay, ask, undo } = useRewriting(field, value, onChange);
  const enhance = () => {
    // Spaces alone count as empty. The button stays enabled for an empty field, so that a press
    // can explain what is missing.
    if (!value.trim()) return showToast("Write a rough prompt first", "info");
    void ask(
      async () => (await server.coworker.enhancePrompt.mutate({ kind, text: value }, longCall)).text,
      (error) => showToast(errorSentence(error, "Enhance failed"), "error"),
    );
  };
  // Both buttons have the type "button", otherwise they would submit a form around the field.
  return (
    <span className="flex items-center gap-1">
      {undo && (
        <Button type="button" size="sm" variant="ghost" disabled={isUnderWay} onClick={undo}>
          Undo
        </Button>
      )}
      <Button
        type="button"
        size="sm"
        variant="ghost"
        title="Enhance this prompt"
        disabled={disabled || isUnderWay}
        onClick={enhance}
      >
        {isUnderWay ? <Spinner /> : <Icon name="sparkles" />}
        {isUnderWay ? "Enhancing…" : "Enhance"}
      </Button>
    </span>
  );
}
