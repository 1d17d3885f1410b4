import { Listeners } from "../kit/listeners.js";
/** Asks the user to look at the programs that a folder would run. */
export interface FolderTrustPrompt {
  folder: string;
  /** It was opened because something was refused, not because the user wanted to look. */
  refused: boolean;
}

let current: FolderTrustPrompt | null = null;
const listeners = new Listeners<[prompt: FolderTrustPrompt | null]>();

/** Opens the folder-trust dialog, in place of one that is open. */
export function showFolderTrustPrompt(folder: string, { refused = false } = {}): void {
  replacePrompt({ folder, refused });
}

export function clearFolderTrustPrompt(): void {
  replacePrompt(null);
}

/** Calls the listener at once and after every change. Returns the function that ends it. */
export function subscribeFolderTrustPrompt(listener: (prompt: FolderTrustPrompt | null) => void): () => void {
  listener(current);
  return listeners.add(listener);
}

function replacePrompt(prompt: FolderTrustPrompt | null): void {
  current = prompt;
  listeners.tell(prompt);
}
