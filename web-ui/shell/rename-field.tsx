import { useRef } from "react";
import { Input } from "../kit/input.js";
import { keepUnsentText, unsentText } from "./unsent-text.js";

export interface RenameFieldProps {
  /** What it renames, for screen readers. */
  label: string;
  title: string;
  /** False when the name was refused: it is there again when the field is. */
  onRename: (title: string) => Promise<boolean>;
  /** By key, the focus was still in the field and has to go somewhere. */
  onClose: (isByKey: boolean) => void;
  className?: string;
  maxLength?: number;
}

/** Takes the place of a name. Enter and leaving it save what is new; Escape doesn't. */
export function RenameField(props: RenameFieldProps) {
  const { label, title, onRename, onClose, ...rest } = props;
  const place = `rename ${label} ${title}`;
  // The field loses the focus as it goes, which must neither save what was given up nor save twice.
  const isOver = useRef(false);
  const end = (text: string | null, isByKey: boolean) => {
    if (isOver.current) return;
    isOver.current = true;
    const wanted = text?.trim();
    if (text !== null) keepUnsentText(place, "");
    if (wanted && wanted !== title) void rename(wanted);
    onClose(isByKey);
  };
  const rename = async (wanted: string) => {
    if (!(await onRename(wanted))) keepUnsentText(place, wanted);
  };
  return (
    <Input
      autoFocus
      defaultValue={unsentText(place) || title}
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
