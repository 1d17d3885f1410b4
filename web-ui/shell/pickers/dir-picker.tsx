import { useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { Input } from "../../kit/input.js";
import { DirDialog } from "./dir-dialog.js";

export interface DirPickerProps {
  /** The field's name. */
  label: string;
  value: string;
  onCommit: (path: string) => void;
  placeholder?: string;
}

/** A folder of the server's machine: typed, or looked for. */
export function DirPicker({ label, value, onCommit, placeholder }: DirPickerProps) {
  const [text, setText] = useState(value);
  const [isOpen, setOpen] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    if (document.activeElement !== field.current) setText(value);
  }, [value]);
  return (
    <div className="flex min-w-0 items-center gap-2">
      <Input
        ref={field}
        value={text}
        aria-label={label}
        placeholder={placeholder}
        spellCheck={false}
        onChange={(event) => setText(event.target.value)}
        onBlur={() => onCommit(text.trim())}
        className="font-mono"
      />
      <Button type="button" onClick={() => setOpen(true)}>
        Browse
      </Button>
      {isOpen && (
        <DirDialog
          title={`Select ${label.toLowerCase()}`}
          startPath={text.trim()}
          onClose={() => setOpen(false)}
          onPick={(path) => {
            setText(path);
            onCommit(path);
            setOpen(false);
          }}
        />
      )}
    </div>
  );
}
