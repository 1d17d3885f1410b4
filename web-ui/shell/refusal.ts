import { errorSentence } from "../kit/error-sentence.js";
import { property, refusalCause } from "../kit/refusal-cause.js";
import { withdrawToastsSaying } from "../kit/toast-store.js";
import { showFolderTrustPrompt, untilFolderAllowed } from "./folder-trust-prompt.js";

export { refusalCause } from "../kit/refusal-cause.js";

/** Returns the code of a procedure's refusal, such as "NOT_FOUND". Undefined for other failures. */
export function refusalCode(error: unknown): unknown {
  return property(property(error, "data"), "code");
}

/** Returns the folder in which a procedure refused to work. Null for every other error. */
export function folderNotTrustedCause(error: unknown): { folder: string; displayName: string } | null {
  const cause = refusalCause(error, "FOLDER_NOT_TRUSTED");
  const folder = cause?.folder;
  if (typeof folder !== "string") return null;
  const name = cause?.displayName;
  return { folder, displayName: typeof name === "string" ? name : folder };
}

/** The texts of the notices about refused actions, by folder. */
const refusals = new Map<string, Set<string>>();

/**
 * Call this for each failed change. If its folder isn't allowed yet, asks the user to allow it, so that they can try
 * again.
 */
export function offerFolderTrust(error: unknown): void {
  const cause = folderNotTrustedCause(error);
  if (cause) askToAllow(cause.folder, errorSentence(error));
}

/** Makes a change. If it's refused because of a folder, repeats it once the user has allowed that folder. */
export async function repeatOnceAllowed<Result>(change: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      return await change();
    } catch (error) {
      // `offerFolderTrust` has already asked the user.
      const cause = folderNotTrustedCause(error);
      if (!cause || !(await untilFolderAllowed(cause.folder))) throw error;
    }
  }
}

/** Asks the user to allow a folder. `said` is the text of the notice about the refused action. */
export function askToAllow(folder: string, said: string): void {
  refusals.set(folder, (refusals.get(folder) ?? new Set()).add(said));
  showFolderTrustPrompt(folder, { refused: true });
}

/** Call this once a folder is allowed. Removes the notices that still ask for it. */
export function removeRefusalNotices(folder: string): void {
  for (const sentence of refusals.get(folder) ?? []) withdrawToastsSaying(sentence);
  refusals.delete(folder);
}
