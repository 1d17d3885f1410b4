import { firstAllowedDroppedFile } from "../uploads.js";
import { isShellId } from "./terminal-id.js";

type Clipboard = NonNullable<Parameters<typeof firstAllowedDroppedFile>[0]> & Pick<DataTransfer, "getData">;

/** What browsers name a picture that comes from no file. */
const UNNAMED_PICTURE = /^image\.\w+$/;

/**
 * The file of a paste, if it is one. Cells of a spreadsheet come as text with a picture of them beside it, and are
 * meant as text.
 */
export function pastedFile(clipboard: Clipboard): File | null {
  const file = firstAllowedDroppedFile(clipboard);
  const isPictureOfText = file && UNNAMED_PICTURE.test(file.name) && clipboard.getData("text/plain") !== "";
  return isPictureOfText ? null : file;
}

/** A stored file's path as it is typed into a terminal. A shell would cut it at a blank. */
export function typedPath(terminalId: string, path: string): string {
  return ` ${isShellId(terminalId) ? quoted(path) : path} `;
}

function quoted(path: string): string {
  if (/^[\w@%+=:,./\\-]+$/.test(path)) return path;
  // Windows' own shell knows no other quotes.
  return /^[a-z]:\\/i.test(path) ? `"${path}"` : `'${path.replaceAll("'", "'\\''")}'`;
}
