import { Listeners } from "../kit/listeners.js";
/** A request to the user to check the programs that a folder would run. */
export interface FolderTrustPrompt {
  folder: string;
  /** Whether the request appears because an action was refused, and not because the user opened it. */
  refused: boolean;
}

let current: FolderTrustPrompt | null = null;
const listeners = new Listeners<[prompt: FolderTrustPrompt | null]>();

/** Opens the folder trust dialog. Replaces one that is already open. */
export function showFolderTrustPrompt(folder: string, { refused = false } = {}): void {
  replacePrompt({ folder, refused });
}

export function clearFolderTrustPrompt(): void {
  replacePrompt(null);
}

/** Calls the listener at once and after every change. Returns the function that removes it. */
export function subscribeFolderTrustPrompt(listener: (prompt: FolderTrustPrompt | null) => void): () => void {
  listener(current);
  return listeners.add(listener);
}

function replacePrompt(prompt: FolderTrustPrompt | null): void {
  current = prompt;
  listeners.tell(prompt);
}
