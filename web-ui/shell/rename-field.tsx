import { useRef } from "react";
import { Input } from "../kit/input.js";
import { keepUnsentText, unsentText } from "./unsent-text.js";

export interface RenameFieldProps {
  /** What the field renames, for screen readers. */
  label: string;
  title: string;
  /**
   * Saves the new name. Returns false if it was refused, so that the field contains it again when it is next opened.
   */
  onRename: (title: string) => Promise<boolean>;
  /**
   * `isByKey` says whether the user pressed Enter or Escape. The focus was still in the field then, so the caller must
   * move it.
   */
  onClose: (isByKey: boolean) => void;
  className?: string;
  maxLength?: number;
}

/**
 * A field that is shown instead of a name while the user edits it. Enter and leaving the field save a new name, Escape
 * doesn't.
 */
export function RenameField(props: RenameFieldProps) {
  const { label, title, onRename, onClose, ...rest } = props;
  const textKey = `rename ${label} ${title}`;
  // The field loses the focus when it is removed. That must not save a cancelled name, and not save twice.
  const hasEnded = useRef(false);
  const end = (text: string | null, isByKey: boolean) => {
    if (hasEnded.current) return;
    hasEnded.current = true;
    const wanted = text?.trim();
    if (text !== null) keepUnsentText(textKey, "");
    if (wanted && wanted !== title) void rename(wanted);
    onClose(isByKey);
  };
  const rename = async (wanted: string) => {
    if (!(await onRename(wanted))) keepUnsentText(textKey, wanted);
  };
  return (
    <Input
      autoFocus
      defaultValue={unsentText(textKey) || title}
      aria-label={label}
      onFocus={(event) => event.target.select()}
      onBlur={(event) => end(event.target.value, false)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
        event.preventDefault();
        end(event.key === "Enter" ? event.currentTarget.value : null, true);
      }}
      {...rest}
    />
  );
}
