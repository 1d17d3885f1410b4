import { Listeners } from "./listeners.js";

/** Who reads only the title and the button knows what will happen. */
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
  /** How much of it is selected, from its beginning. Default: all. */
  selectedLength?: number | undefined;
  placeholder?: string;
  maxLength?: number;
  /** For a text of several lines. */
  isLong?: boolean;
  /** For a text whose blanks count: it comes as it was typed. */
  isExact?: boolean;
  /**
   * Tries the answer while the question still stands. What it throws shows below the field, and the text stays there.
   * Once it has ended well, the answer is given.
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

/** Asks the user, after all that was asked before. True when they confirm. */
export function confirmDialog(message: string, opts: ConfirmOptions): Promise<boolean> {
  return new Promise((resolve) => {
    lastId += 1;
    replaceQueue([...queue, { id: lastId, kind: "confirm", message, opts, resolve }]);
  });
}

/** Asks for one text, after all that was asked before. Trimmed and never blank; null when the user cancels. */
export function promptDialog(label: string, opts: PromptOptions): Promise<string | null> {
  return new Promise((resolve) => {
    lastId += 1;
    replaceQueue([...queue, { id: lastId, kind: "prompt", message: label, opts, resolve }]);
  });
}

/** Answers a question and takes it off the queue. One that is no longer there is ignored. */
export function resolveDialog(id: number, answer: boolean | string | null): void {
  const request = queue.find((other) => other.id === id);
  if (!request) return;
  const rest = queue.filter((other) => other !== request);
  if (request.kind === "confirm") request.resolve(answer === true);
  else request.resolve(typeof answer === "string" ? answer : null);
  replaceQueue(rest);
}

/** Calls the listener at once and after every change. Returns the function that ends it. */
export function subscribeDialogs(listener: (queue: readonly DialogRequest[]) => void): () => void {
  listener(queue);
  return listeners.add(listener);
}

function replaceQueue(next: readonly DialogRequest[]): void {
  queue = next;
  listeners.tell(next);
}
