import { type ReactNode, useId, useState } from "react";
import { Button } from "./button.js";
import { Field } from "./field.js";
import { Input } from "./input.js";
import { Modal } from "./modal.js";

export interface PromptDialogProps {
  title: ReactNode;
  label?: ReactNode;
  /** Below the field, where that has a label. */
  hint?: ReactNode;
  initialValue?: string;
  placeholder?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** For a text whose blanks count. */
  isExact?: boolean;
  /** Gets the text, trimmed unless it is exact. It is never blank. */
  onConfirm: (value: string) => void;
  onCancel: () => void;
}

export function PromptDialog(props: PromptDialogProps) {
  const {
    title,
    label,
    hint,
    initialValue = "",
    placeholder,
    confirmLabel = "Save",
    cancelLabel = "Cancel",
    isExact = false,
  } = props;
  const [text, setText] = useState(initialValue);
  const formId = useId();
  const isBlank = text.trim() === "";
  const input = (
    <Input
      autoFocus
      value={text}
      placeholder={placeholder}
      aria-label={label || typeof title !== "string" ? undefined : title}
      onFocus={(event) => event.target.select()}
      onChange={(event) => setText(event.target.value)}
    />
  );
  return (
    <Modal
      open
      size="sm"
      title={title}
      onClose={props.onCancel}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={props.onCancel}>
            {cancelLabel}
          </Button>
          <Button type="submit" form={formId} variant="primary" size="sm" disabled={isBlank}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          event.preventDefault();
          // React hands the event on to a form around the component that opened this dialog.
          event.stopPropagation();
          if (!isBlank) props.onConfirm(isExact ? text : text.trim());
        }}
      >
        {label ? (
          <Field label={label} hint={hint}>
            {input}
          </Field>
        ) : (
          input
        )}
      </form>
    </Modal>
  );
}
