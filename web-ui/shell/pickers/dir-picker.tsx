import { type KeyboardEvent, type Ref, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { useClosedWhenDisabled } from "../../kit/closed-when-disabled.js";
import type { useSavedText } from "../../kit/forms/saved-field.js";
import { Input } from "../../kit/input.js";
import { DirDialog } from "./dir-dialog.js";

export interface DirPickerProps {
  /** The accessible name of the field. */
  label: string;
  value: string;
  /** Called when the user leaves the field or picks a folder. */
  onCommit: (path: string) => void;
  /** Called at each key press, for a caller that can't wait for `onCommit`. */
  onType?: (text: string) => void;
  placeholder?: string;
}

/**
 * A field for a folder of the server's machine, with a button to browse. If Escape closes the form around it, the typed
 * text is lost.
 */
export function DirPicker({ value, onCommit, onType, ...names }: DirPickerProps) {
  const [text, setText] = useState(value);
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    if (document.activeElement !== field.current) setText(value);
  }, [value]);
  const control = {
    ref: field,
    value: text,
    onChange: ({ target }: { target: { value: string } }) => {
      setText(target.value);
      onType?.(target.value);
    },
    onBlur: () => onCommit(text.trim()),
  };
  const pick = (path: string) => {
    setText(path);
    onCommit(path);
  };
  return <FolderEntry {...names} control={control} onPick={pick} />;
}

interface SavedDirPickerProps extends Pick<DirPickerProps, "label" | "placeholder"> {
  text: ReturnType<typeof useSavedText>;
}

/**
 * Like `DirPicker`, but for a form that saves each field by itself. The typed text is saved even if Escape closes the
 * form.
 */
export function SavedDirPicker({ text, ...names }: SavedDirPickerProps) {
  const onKeyDown = ({ key, nativeEvent, currentTarget }: KeyboardEvent<HTMLElement>) => {
    // Enter leaves the field, which saves its text, as in the other fields of the form.
    if (key === "Enter" && !nativeEvent.isComposing) currentTarget.blur();
  };
  return <FolderEntry {...names} control={{ ...text.control, onKeyDown }} onPick={text.choose} />;
}

interface FolderEntryProps extends Pick<DirPickerProps, "label" | "placeholder"> {
  control: {
    ref?: Ref<HTMLInputElement>;
    value: string;
    onFocus?: () => void;
    onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void;
    onChange: (event: { target: { value: string } }) => void;
    onBlur: () => void;
  };
  onPick: (path: string) => void;
}

function FolderEntry({ label, placeholder, control, onPick }: FolderEntryProps) {
  const [isOpen, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  useClosedWhenDisabled(button, isOpen, () => setOpen(false));
  return (
    <div className="flex min-w-0 items-center gap-2">
      <Input
        {...control}
        aria-label={label}
        placeholder={placeholder}
        spellCheck={false}
        className="font-mono"
      />
      <Button ref={button} type="button" onClick={() => setOpen(true)}>
        Browse
      </Button>
      {isOpen && (
        <DirDialog
          title={`Select ${label.toLowerCase()}`}
          startPath={control.value.trim()}
          onClose={() => setOpen(false)}
          onPick={(path) => {
            onPick(path);
            setOpen(false);
          }}
        />
      )}
    </div>
  );
}
