import { useState } from "react";
import { Button } from "../button.js";
import { Field, type FieldProps } from "../field.js";
import { Input } from "../input.js";
import { useSavedChoice } from "./saved-choice.js";
import { useSavedText } from "./saved-field.js";
import { SavedText } from "./saved-text.js";

export interface SecretFieldProps extends Omit<FieldProps, "error" | "children"> {
  /** Whether this machine has the secret. */
  isHeld: boolean;
  placeholder?: string;
  /** The placeholder while there is a secret. */
  heldPlaceholder?: string;
  disabled?: boolean;
  /** Called with the trimmed text, never with an empty one. */
  onSave(secret: string): Promise<unknown>;
  onRemove(): Promise<unknown>;
}

/**
 * A field for a secret, which the server never sends to the page. Saved when the user leaves the field or presses
 * Enter. An empty field sends nothing.
 */
export function SecretField(props: SecretFieldProps) {
  const { isHeld, placeholder, heldPlaceholder = "Saved on this machine", disabled, ...rest } = props;
  const { onSave, onRemove, ...field } = rest;
  const [text] = useState(() => new SavedText(undefined, true));
  const { error, isSaving, control } = useSavedText("", onSave, text);
  const removal = useSavedChoice(() => onRemove());
  return (
    <Field {...field} error={error ?? removal.error}>
      <span className="flex items-center gap-2">
        <Input
          type="password"
          autoComplete="off"
          placeholder={isHeld ? heldPlaceholder : placeholder}
          disabled={disabled}
          {...control}
          onKeyDown={(event) => {
            if (event.key === "Enter" && !event.nativeEvent.isComposing) event.currentTarget.blur();
          }}
        />
        {isHeld && (
          <Button
            type="button"
            size="sm"
            aria-label={typeof field.label === "string" ? `Remove ${field.label}` : undefined}
            disabled={removal.isSaving || isSaving}
            onClick={() => removal.choose(undefined)}
          >
            Remove
          </Button>
        )}
      </span>
    </Field>
  );
}
