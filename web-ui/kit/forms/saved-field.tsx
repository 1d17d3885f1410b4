import { useEffect, useLayoutEffect, useSyncExternalStore } from "react";
import { Field, type FieldProps } from "../field.js";
import { Input, Textarea } from "../input.js";
import { showToast } from "../toast-store.js";
import { ClashNote } from "./clash-note.js";
import type { SavedText, SavedTextRules } from "./saved-text.js";

export interface SavedFieldProps extends Omit<FieldProps, "error" | "children"> {
  stored: string;
  /** Called with the trimmed text, and only if it has changed. Must not resolve before `stored` has the new value. */
  onSave: SavedTextRules["save"];
  /** Whether the text can have several lines. Enter then starts a new line instead of saving. */
  isMultiline?: boolean;
  placeholder?: string;
  disabled?: boolean;
  type?: "text" | "url" | "email";
  /** The field's text, from a `SavedTexts`. It keeps what isn't stored yet, even after a reload. */
  text: SavedText;
}

/**
 * A text field that saves when the user leaves it or presses Enter. If the server refuses the text, the field shows the
 * server's sentence.
 */
export function SavedField(props: SavedFieldProps) {
  const { stored, onSave, isMultiline, placeholder, disabled, type, text, ...field } = props;
  const { error, clash, control } = useSavedText(stored, onSave, text);
  const common = { placeholder, disabled, ...control };
  const input = (
    <Field {...field} error={error}>
      {isMultiline ? (
        <Textarea rows={4} {...common} />
      ) : (
        <Input
          type={type}
          {...common}
          onKeyDown={(event) => {
            // Only leave the field, because that already saves the text.
            if (event.key === "Enter" && !event.nativeEvent.isComposing) event.currentTarget.blur();
          }}
        />
      )}
    </Field>
  );
  if (!clash) return input;
  return (
    <div className="flex flex-col gap-2">
      {input}
      <ClashNote label={typeof field.label === "string" ? field.label : "This text"} {...clash} />
    </div>
  );
}

/**
 * Waits until the page has rendered the data that it read after the save. Until then, the field would compare with the
 * old text, and a user who typed the old text again would seem to have changed nothing.
 */
const untilDrawn = () => new Promise((done) => setTimeout(done));

export function useSavedText(stored: string, save: SavedTextRules["save"], text: SavedText) {
  const read = () => text.state;
  const { draft, error, isSaving, isClash } = useSyncExternalStore(text.subscribe, read, read);
  // Only copy `stored` when it changes. After a save, the page may still render with the old value, which would replace
  // the new one here.
  useLayoutEffect(() => {
    text.stored = stored;
  }, [text, stored]);
  useLayoutEffect(() => {
    text.rules = {
      save: (typed, began) => save(typed, began).then(untilDrawn),
      reportLost: (sentence) => showToast(sentence, "error"),
    };
  }, [text, save]);
  useEffect(() => {
    text.open();
    return () => text.close();
  }, [text]);
  return {
    error,
    isSaving,
    /** For a `ClashNote`. Undefined unless the same text was changed elsewhere. */
    clash: isClash ? { stored, onKeep: () => text.insist(), onGiveUp: () => text.takeBack() } : undefined,
    /** Sets and saves a value that the user has picked instead of typing it. */
    choose(value: string): void {
      text.type(value);
      void text.send();
    },
    /** Waits until the typed text is stored. Returns false if it was refused. */
    async send(): Promise<boolean> {
      return (await text.send()) === null;
    },
    control: {
      value: draft ?? stored,
      onFocus: () => text.enter(),
      onChange: (event: { target: { value: string } }) => text.type(event.target.value),
      onBlur: () => text.leave(),
    },
  };
}
