import { confirmDialog } from "../kit/dialog-queue.js";
import { watchPageEnd } from "../kit/forms/page-end.js";

/** Returns the names of an editor's open documents that have unsaved changes right now. */
export type UnsavedFilesProvider = () => readonly string[];

export function hasUnsavedFiles(): boolean {
  return [...providers.keys()].some((provider) => provider().length > 0);
}

const MAX_NAMED = 5;

/** Each provider with the function that closes its documents without saving them. */
const providers = new Map<UnsavedFilesProvider, () => void>();

watchPageEnd({ isAtRisk: hasUnsavedFiles });

/**
 * Call this while an editor is on the page, so that the user is warned before its unsaved changes are lost. Returns the
 * function to call once the editor is gone.
 */
export function registerUnsavedFiles(provider: UnsavedFilesProvider, discard = () => {}): () => void {
  providers.set(provider, discard);
  return () => {
    providers.delete(provider);
  };
}

/** Asks the user before something would close editors with unsaved files. Returns true if it may go ahead. */
export async function confirmDiscardUnsaved({
  consequence = "Leaving discards them.",
  confirmLabel = "Discard and leave",
} = {}): Promise<boolean> {
  const names = [...providers.keys()].flatMap((provider) => provider());
  if (names.length === 0) return true;
  const more = names.length - MAX_NAMED;
  const list = names.slice(0, MAX_NAMED).join(", ") + (more > 0 ? `, and ${more} more` : "");
  const subject = names.length === 1 ? "This file has" : `${names.length} files have`;
  return confirmDialog(`${subject} unsaved edits: ${list}. ${consequence}`, {
    title: "Unsaved changes",
    confirmLabel,
    cancelLabel: "Stay",
    danger: true,
  });
}

/**
 * Closes the editors' documents without saving them. Call this after an action that the user has confirmed, if the
 * editors stay on the page.
 */
export function discardUnsavedFiles(): void {
  for (const discard of providers.values()) discard();
}
