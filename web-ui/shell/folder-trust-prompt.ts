/** Asks the user to look at the programs that a folder would run. */
export interface FolderTrustPrompt {
  folder: string;
  /** It was opened because something was refused, not because the user wanted to look. */
  refused: boolean;
}

type Listener = (prompt: FolderTrustPrompt | null) => void;

let current: FolderTrustPrompt | null = null;
const listeners = new Set<Listener>();

/** Opens the folder-trust dialog, in place of one that is open. */
export function showFolderTrustPrompt(folder: string, { refused = false } = {}): void {
  replacePrompt({ folder, refused });
}

export function clearFolderTrustPrompt(): void {
  replacePrompt(null);
}

/** Calls the listener at once and after every change. Returns the function that ends it. */
export function subscribeFolderTrustPrompt(listener: Listener): () => void {
  listeners.add(listener);
  listener(current);
  return () => {
    listeners.delete(listener);
  };
}

function replacePrompt(prompt: FolderTrustPrompt | null): void {
  current = prompt;
  for (const listener of listeners) listener(prompt);
}

/** The folder that a remote procedure refused to work in; null for every other error. */
export function folderNotTrustedCause(error: unknown): { folder: string; displayName: string } | null {
  const cause = property(property(error, "data"), "cause");
  const folder = property(cause, "folder");
  if (property(cause, "type") !== "FOLDER_NOT_TRUSTED" || typeof folder !== "string") return null;
  const displayName = property(cause, "displayName");
  return { folder, displayName: typeof displayName === "string" ? displayName : folder };
}

function property(value: unknown, name: string): unknown {
  return typeof value === "object" && value !== null ? Reflect.get(value, name) : undefined;
}
