import { showFolderTrustPrompt } from "./folder-trust-prompt.js";

/** What a procedure says about its refusal beside the sentence, for the page to act on. */
interface RefusalCause {
  type?: unknown;
  [detail: string]: unknown;
}

/** Null for a failure without a cause, or with another one. */
export function refusalCause(error: unknown, type: string): RefusalCause | null {
  const cause = property(property(error, "data"), "cause");
  if (typeof cause !== "object" || cause === null || property(cause, "type") !== type) return null;
  return { ...cause };
}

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

/**
 * Calls through the query cache open the folder-trust dialog by themselves. Plain calls pass their failure here: the
 * user can allow the folder and press again.
 */
export function offerFolderTrust(error: unknown): void {
  const cause = folderNotTrustedCause(error);
  if (cause) showFolderTrustPrompt(cause.folder, { refused: true });
}

function property(value: unknown, name: string): unknown {
  return typeof value === "object" && value !== null ? Reflect.get(value, name) : undefined;
}
