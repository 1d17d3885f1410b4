/*
 * Offers a button that opens the browser's file chooser through a hidden input, and a helper that
 * turns chosen files into text. The two are independent: the button hands over the files unread.
 */
import { useRef } from "react";
import { decodeTextFile } from "../../common/lists/decode-text-file.js";
import { Button } from "../kit/button.js";
import { showToast } from "../kit/toast-store.js";

interface FileChoiceProps {
  label: string;
  accept: string;
  multiple?: boolean;
  disabled?: boolean;
  onFiles: (files: File[]) => void;
}

/** A button that chooses files. The same ones can be chosen again at once. */
export function FileChoice({ label, accept, multiple, disabled, onFiles }: FileChoiceProps) {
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
          // Copied into an array first, because clearing the input on the next line also empties
          // its file list. Without the clearing, choosing the same file again would fire no change
          // event.
          const files = [...(target.files ?? [])];
          target.value = "";
          if (files.length > 0) onFiles(files);
        }}
      />
      <Button type="button" size="sm" disabled={disabled} onClick={() => chooser.current?.click()}>
        {label}
      </Button>
    </>
  );
}

/** Those that can be read; the others are named in a toast. */
export async function readTextFiles(files: readonly File[]): Promise<{ name: string; text: string }[]> {
  const read = files.map(async (file) => {
    try {
      return [{ name: file.name, text: decodeTextFile(new Uint8Array(await file.arrayBuffer())) }];
    } catch {
      showToast(`Couldn't read ${file.name}`, "error");
      return [];
    }
  });
  // Each file catches its own error, so one unreadable file doesn't reject the whole batch. Its
  // empty array disappears in flat, and the others keep their order.
  return (await Promise.all(read)).flat();
}
