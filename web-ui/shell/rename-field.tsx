import { useRef } from "react";
import { Input } from "../kit/input.js";

export interface RenameFieldProps {
  /** What it renames, for screen readers. */
  label: string;
  title: string;
  onRename: (title: string) => void;
  /** By key, the focus was still in the field and has to go somewhere. */
  onClose: (isByKey: boolean) => void;
  className?: string;
}

/** Takes the place of a name. Enter and leaving it save what is new; Escape doesn't. */
export function RenameField({ label, title, onRename, onClose, className }: RenameFieldProps) {
  // The field loses the focus as it goes, which must neither save what was given up nor save twice.
  const isOver = useRef(false);
  const end = (text: string | null, isByKey: boolean) => {
    if (isOver.current) return;
    isOver.current = true;
    const wanted = text?.trim();
    if (wanted && wanted !== title) onRename(wanted);
    onClose(isByKey);
  };
  return (
    <Input
      autoFocus
      defaultValue={title}
      aria-label={label}
      onFocus={(event) => event.target.select()}
      onBlur={(event) => end(event.target.value, false)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
        event.preventDefault();
        end(event.key === "Enter" ? event.currentTarget.value : null, true);
      }}
      className={className}
    />
  );
}
