import { useEffect, useLayoutEffect, useSyncExternalStore } from "react";
import { Field, type FieldProps } from "../field.js";
import { Input, Textarea } from "../input.js";
import { showToast } from "../toast-store.js";
import { ClashNote } from "./clash-note.js";
import type { SavedText, SavedTextRules } from "./saved-text.js";

export interface SavedFieldProps extends Omit<FieldProps, "error" | "children"> {
  stored: string;
  /** Gets the trimmed text, and only a changed one. Resolves when `stored` has the new value. */
  onSave: SavedTextRules["save"];
  /** Enter then begins a new line instead of saving. */
  isMultiline?: boolean;
  placeholder?: string;
  disabled?: boolean;
  type?: "text" | "url" | "email";
  /** From a `SavedTexts`, by name: what is not stored is there again with the field, after a reload too. */
  text: SavedText;
}

/** A text that is saved when its field is left, or with Enter. Shows the server's sentence when it is refused. */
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
            // Leaving is what saves: one request, not two.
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
 * The page draws what it has read in a task of its own. Until then the field would show the text from before the save, and
 * whoever puts that back meanwhile would change nothing.
 */
const untilDrawn = () => new Promise((done) => setTimeout(done));

export function useSavedText(stored: string, save: SavedTextRules["save"], text: SavedText) {
  const read = () => text.state;
  const { draft, error, isSaving, isClash } = useSyncExternalStore(text.subscribe, read, read);
  // Only when it changes: a drawing between the answer of a save and the new value still has the old one.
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
    /** Given when the same words were changed elsewhere, for a `ClashNote`. */
    clash: isClash ? { stored, onKeep: () => text.insist(), onGiveUp: () => text.takeBack() } : undefined,
    /** As if typed, and the field left: for a value that was picked. */
    choose(value: string): void {
      text.type(value);
      void text.send();
    },
    /** Waits until what is typed is stored. False when it was refused. */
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
