import { Listeners } from "../kit/listeners.js";
/** A request to the user to check the programs that a folder would run. */
export interface FolderTrustPrompt {
  folder: string;
  /** Whether the request appears because an action was refused, and not because the user opened it. */
  refused: boolean;
}

let current: FolderTrustPrompt | null = null;
/** The refused actions that continue if the user allows the folder of the open request. */
let waiting: ((isAllowed: boolean) => void)[] = [];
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

/** Waits until the user has answered the open request for this folder. False if they didn't allow it. */
export async function untilFolderAllowed(folder: string): Promise<boolean> {
  return current?.folder === folder && new Promise((resolve) => waiting.push(resolve));
}

/** Call this once a folder is allowed, before closing its request. Returns whether a refused action now continues. */
export function continueRefused(folder: string): boolean {
  return current?.folder === folder && answerWaiting(true);
}

function answerWaiting(isAllowed: boolean): boolean {
  const answered = waiting;
  waiting = [];
  for (const answer of answered) answer(isAllowed);
  return answered.length > 0;
}

function replacePrompt(prompt: FolderTrustPrompt | null): void {
  if (prompt?.folder !== current?.folder) answerWaiting(false);
  current = prompt;
  listeners.tell(prompt);
}
