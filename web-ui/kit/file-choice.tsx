/*
 * A visible button stands in for a hidden native file input: clicking the button clicks the input,
 * whose change event passes the chosen files to the caller as an array.
 */
import { useRef } from "react";
import { Button } from "./button.js";
import { Spinner } from "./loading.js";

interface FileChoiceProps {
  label: string;
  accept: string;
  multiple?: boolean;
  disabled?: boolean;
  isBusy?: boolean;
  onFiles: (files: File[]) => void;
}

/** A button for choosing files. The same files can be chosen again right away. */
export function FileChoice({ label, accept, multiple, disabled, isBusy, onFiles }: FileChoiceProps) {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={chooser}
        type="file"
        hidden
        accept={accept}
        multiple={multiple}
        aria-label={label}
        onChange={({ target }) => {
          // Copy the files before the reset, which empties the input's own list. Without the
          // reset, choosing the same file again would fire no change event.
          const files = [...(target.files ?? [])];
          target.value = "";
          if (files.length > 0) onFiles(files);
        }}
      />
      <Button type="button" size="sm" disabled={disabled} onClick={() => chooser.current?.click()}>
        {isBusy && <Spinner />}
        {label}
      </Button>
    </>
  );
}
