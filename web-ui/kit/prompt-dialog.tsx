import { type ReactNode, useId, useRef, useState } from "react";
import { Button } from "./button.js";
import { errorSentence } from "./error-sentence.js";
import { Field } from "./field.js";
import { Input, Textarea } from "./input.js";
import { Modal } from "./modal.js";

type TextField = HTMLInputElement | HTMLTextAreaElement;

export interface PromptDialogProps {
  title: ReactNode;
  label?: ReactNode;
  /** Shown below the field. A function gets what the user has typed. */
  hint?: ReactNode | ((text: string) => ReactNode);
  initialValue?: string;
  /** How many characters of `initialValue` are selected, from its start. Defaults to all. */
  selectedLength?: number | undefined;
  placeholder?: string;
  maxLength?: number;
  confirmLabel?: string;
  cancelLabel?: string;
  /** Whether the text can have several lines. Enter then doesn't confirm. */
  isLong?: boolean;
  /** Whether to keep the spaces around the text. Defaults to false. */
  isExact?: boolean;
  /**
   * Tries the text before the dialog confirms it. If this throws, the dialog shows the error below the field and keeps
   * the text.
   */
  tryAnswer?: (value: string) => unknown;
  /** Called with the text, which is never blank, and trimmed unless `isExact` is set. */
  onConfirm: (value: string) => void;
  onCancel: () => void;
}

export function PromptDialog(props: PromptDialogProps) {
  const {
    title,
    label,
    hint,
    initialValue = "",
    selectedLength,
    placeholder,
    maxLength,
    confirmLabel = "Save",
    cancelLabel = "Cancel",
    isLong = false,
    isExact = false,
    tryAnswer,
  } = props;
  const [text, setText] = useState(initialValue);
  const [refusal, setRefusal] = useState<string | null>(null);
  const [isTrying, setTrying] = useState(false);
  const field = useRef<TextField>(null);
  const formId = useId();
  const isBlank = text.trim() === "";
  const confirm = async () => {
    if (isBlank || isTrying) return;
    const answer = isExact ? text : text.trim();
    setTrying(true);
    try {
      await tryAnswer?.(answer);
    } catch (error) {
      setRefusal(errorSentence(error));
      setTrying(false);
      field.current?.focus();
      return;
    }
    props.onConfirm(answer);
  };
  const entry = {
    ref: (element: TextField | null) => {
      field.current = element;
    },
    autoFocus: true,
    value: text,
    placeholder,
    maxLength,
    readOnly: isTrying,
    onFocus: ({ target }: { target: TextField }) => {
      const length = text === initialValue ? selectedLength : undefined;
      target.setSelectionRange(0, length ?? text.length);
    },
    onChange: ({ target }: { target: TextField }) => {
      setText(target.value);
      setRefusal(null);
    },
  };
  return (
    <Modal
      open
      size="sm"
      title={title}
      isBusy={isTrying}
      onClose={props.onCancel}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={isTrying} onClick={props.onCancel}>
            {cancelLabel}
          </Button>
          <Button type="submit" form={formId} variant="primary" size="sm" disabled={isBlank || isTrying}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          event.preventDefault();
          // Otherwise React passes the event on to a form around the component that opened this dialog.
          event.stopPropagation();
          void confirm();
        }}
      >
        <Field
          label={label || title}
          isLabelHidden={!label}
          hint={typeof hint === "function" ? hint(text) : hint}
          error={refusal}
        >
          {isLong ? <Textarea {...entry} rows={6} /> : <Input {...entry} />}
        </Field>
      </form>
    </Modal>
  );
}
