import { firstAllowedDroppedFile } from "../uploads.js";
import { isShellId } from "./terminal-id.js";

type Clipboard = NonNullable<Parameters<typeof firstAllowedDroppedFile>[0]> & Pick<DataTransfer, "getData">;

/** The name that browsers give to a pasted picture without a file. */
const UNNAMED_PICTURE = /^image\.\w+$/;

/**
 * Returns the file of a paste, if there is one. Ignores the picture that a spreadsheet adds to the text of copied
 * cells, because the user means the text.
 */
export function pastedFile(clipboard: Clipboard): File | null {
  const file = firstAllowedDroppedFile(clipboard);
  const isPictureOfText = file && UNNAMED_PICTURE.test(file.name) && clipboard.getData("text/plain") !== "";
  return isPictureOfText ? null : file;
}

/**
 * Returns a stored file's path in the form in which it is typed into a terminal. A shell would split it at a space, so
 * it gets quotes there.
 */
export function typedPath(terminalId: string, path: string): string {
  return ` ${isShellId(terminalId) ? quoted(path) : path} `;
}

function quoted(path: string): string {
  if (/^[\w@%+=:,./\\-]+$/.test(path)) return path;
  // The shell of Windows only knows double quotes.
  return /^[a-z]:\\/i.test(path) ? `"${path}"` : `'${path.replaceAll("'", "'\\''")}'`;
}
