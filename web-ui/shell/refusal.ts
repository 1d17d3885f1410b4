import { errorSentence } from "../kit/error-sentence.js";
import { property, refusalCause } from "../kit/refusal-cause.js";
import { takeBackToastsSaying } from "../kit/toast-store.js";
import { showFolderTrustPrompt } from "./folder-trust-prompt.js";

export { refusalCause } from "../kit/refusal-cause.js";

/** The kind of a procedure's refusal, such as "NOT_FOUND"; undefined for failures of other kinds. */
export function refusalCode(error: unknown): unknown {
  return property(property(error, "data"), "code");
}

/** The folder that a remote procedure refused to work in; null for every other error. */
export function folderNotTrustedCause(error: unknown): { folder: string; displayName: string } | null {
  const cause = refusalCause(error, "FOLDER_NOT_TRUSTED");
  const folder = cause?.folder;
  if (typeof folder !== "string") return null;
  const name = cause?.displayName;
  return { folder, displayName: typeof name === "string" ? name : folder };
}

/** By folder, what was said of it when something was refused there. */
const refusals = new Map<string, Set<string>>();

/** For each failed change, whoever made it: the user can allow the folder and press again. */
export function offerFolderTrust(error: unknown): void {
  const cause = folderNotTrustedCause(error);
  if (cause) askToAllow(cause.folder, errorSentence(error));
}

/** Asks for a folder, of which a notice has just said this. */
export function askToAllow(folder: string, said: string): void {
  refusals.set(folder, (refusals.get(folder) ?? new Set()).add(said));
  showFolderTrustPrompt(folder, { refused: true });
}

/** The folder is allowed now: whatever notice still asks for that has had its day. */
export function takeBackRefusals(folder: string): void {
  for (const sentence of refusals.get(folder) ?? []) takeBackToastsSaying(sentence);
  refusals.delete(folder);
}
