import { confirmDialog } from "../kit/dialog-queue.js";
import { watchPageEnd } from "../kit/forms/page-end.js";

/** Names the open documents of an editor that hold unsaved edits at this moment. */
export type UnsavedFilesProvider = () => readonly string[];

export function hasUnsavedFiles(): boolean {
  return [...providers.keys()].some((provider) => provider().length > 0);
}

const MAX_NAMED = 5;

/** Each with what closes its documents without saving them. */
const providers = new Map<UnsavedFilesProvider, () => void>();

watchPageEnd({ isAtRisk: hasUnsavedFiles });

/** For an editor, while it is on the page. Returns the function that takes it back. */
export function registerUnsavedFiles(provider: UnsavedFilesProvider, discard = () => {}): () => void {
  providers.set(provider, discard);
  return () => {
    providers.delete(provider);
  };
}

/** Asks before something that would close editors with unsaved files. True: go on. */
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

/** Once something has happened that the user was asked about, after which the editors stay on the page. */
export function discardUnsavedFiles(): void {
  for (const discard of providers.values()) discard();
}
