import { Listeners } from "./listeners.js";

/** Choose both texts so that a user who reads nothing else knows what will happen. */
interface QuestionOptions {
  title: string;
  confirmLabel: string;
}

export interface ConfirmOptions extends QuestionOptions {
  cancelLabel?: string;
  danger?: boolean;
}

export interface PromptOptions extends QuestionOptions {
  initialValue?: string;
  /** How many characters of `initialValue` are selected, from its start. Defaults to all. */
  selectedLength?: number | undefined;
  placeholder?: string;
  maxLength?: number;
  /** Whether the text can have several lines. */
  isLong?: boolean;
  /** Whether to keep the spaces around the text. Defaults to false. */
  isExact?: boolean;
  /**
   * Tries the answer while the dialog is still open. If this throws, the dialog shows the error and keeps the text. If
   * it succeeds, the dialog closes with this answer.
   */
  tryAnswer?: (answer: string) => unknown;
}

export type DialogRequest =
  | { id: number; kind: "confirm"; message: string; opts: ConfirmOptions; resolve(answer: boolean): void }
  | {
      id: number;
      kind: "prompt";
      message: string;
      opts: PromptOptions;
      resolve(answer: string | null): void;
    };

let lastId = 0;
let queue: readonly DialogRequest[] = [];
const listeners = new Listeners<[queue: readonly DialogRequest[]]>();

/** Asks the user, once all earlier questions are answered. Returns whether they confirm. */
export function confirmDialog(message: string, opts: ConfirmOptions): Promise<boolean> {
  return new Promise((resolve) => {
    lastId += 1;
    replaceQueue([...queue, { id: lastId, kind: "confirm", message, opts, resolve }]);
  });
}

/**
 * Asks the user for a text, once all earlier questions are answered. The text is never blank, and trimmed unless
 * `isExact` is set. Null if the user cancels.
 */
export function promptDialog(label: string, opts: PromptOptions): Promise<string | null> {
  return new Promise((resolve) => {
    lastId += 1;
    replaceQueue([...queue, { id: lastId, kind: "prompt", message: label, opts, resolve }]);
  });
}

/** Answers a question and removes it from the queue. Does nothing if it is no longer there. */
export function resolveDialog(id: number, answer: boolean | string | null): void {
  const request = queue.find((other) => other.id === id);
  if (!request) return;
  const rest = queue.filter((other) => other !== request);
  if (request.kind === "confirm") request.resolve(answer === true);
  else request.resolve(typeof answer === "string" ? answer : null);
  replaceQueue(rest);
}

/** Calls the listener at once and after every change. Returns the function that removes it. */
export function subscribeDialogs(listener: (queue: readonly DialogRequest[]) => void): () => void {
  listener(queue);
  return listeners.add(listener);
}

function replaceQueue(next: readonly DialogRequest[]): void {
  queue = next;
  listeners.tell(next);
}
