import { Listeners } from "./listeners.js";
export type ToastTone = "info" | "success" | "error" | "warn";

export interface ToastAction {
  label: string;
  run: () => void;
}

export interface ToastOptions {
  /**
   * Whether the notice stays until the user removes it. For the end of long work, and for something that the user has
   * to do.
   */
  sticky?: boolean;
  /**
   * Names the state that the notice reports, such as "start 5333b" for a failed start. The notice replaces an older one
   * with the same key, and `withdrawToast` removes it once it is no longer true. Omit the key if the notice stays true
   * or disappears by itself, because a newer notice could replace one that the user hasn't read yet.
   */
  key?: string | undefined;
  /**
   * What the notice is about, such as a card's title. The user may have opened another card by the time they read it.
   */
  about?: string | undefined;
  actions?: ToastAction[];
}

export interface Toast extends ToastOptions {
  id: number;
  message: string;
  tone: ToastTone;
}

let lastId = 0;
let toasts: readonly Toast[] = [];
const listeners = new Listeners<[toasts: readonly Toast[]]>();

/**
 * Shows a notice in the corner of the window. It stays until its time is over, the user removes it or `withdrawToast`
 * does.
 */
export function showToast(message: string, tone: ToastTone = "info", options: ToastOptions = {}): void {
  lastId += 1;
  const others = toasts.filter(({ key }) => key === undefined || key !== options.key);
  replaceToasts([...others, { ...options, id: lastId, message, tone }]);
}

/** Removes a notice. Only for the components that show notices. All other code uses `withdrawToast`. */
export function dismissToast(id: number): void {
  replaceToasts(toasts.filter((toast) => toast.id !== id));
}

/** Removes the notice with this key, if there is one, because it is no longer true. */
export function withdrawToast(key: string): void {
  if (toasts.some((toast) => toast.key === key)) replaceToasts(toasts.filter((toast) => toast.key !== key));
}

/** Removes all notices that contain this sentence, whatever they are about, because it is no longer true. */
export function withdrawToastsSaying(sentence: string): void {
  replaceToasts(toasts.filter(({ message }) => !message.includes(sentence)));
}

/** Calls the listener at once and after every change. Returns the function that removes it. */
export function subscribeToasts(listener: (toasts: readonly Toast[]) => void): () => void {
  listener(toasts);
  return listeners.add(listener);
}

function replaceToasts(next: readonly Toast[]): void {
  toasts = next;
  listeners.tell(next);
}
