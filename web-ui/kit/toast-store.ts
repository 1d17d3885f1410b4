import { Listeners } from "./listeners.js";
export type ToastTone = "info" | "success" | "error" | "warn";

export interface ToastAction {
  label: string;
  run: () => void;
}

export interface ToastOptions {
  /** Stays until the user removes it: for the end of long work, and for what asks somebody to do something. */
  sticky?: boolean;
  /**
   * What it tells the state of, such as "start 5333b", the name of the work that failed. A notice takes the place of an
   * older one with its key, and `takeBackToast` removes it once it is no longer true. Without a key for what stays true,
   * and for what goes by itself: the next press would remove what nobody has read yet.
   */
  key?: string | undefined;
  /** What it speaks of, such as a card's title: by the time that it is read, another one may be open. */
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

/** A notice in the corner of the window. It goes by itself, when the user removes it, or when it is taken back. */
export function showToast(message: string, tone: ToastTone = "info", options: ToastOptions = {}): void {
  lastId += 1;
  const others = toasts.filter(({ key }) => key === undefined || key !== options.key);
  replaceToasts([...others, { ...options, id: lastId, message, tone }]);
}

/** For the host only: everybody else knows a notice by its key. */
export function dismissToast(id: number): void {
  replaceToasts(toasts.filter((toast) => toast.id !== id));
}

/** Removes the notice with that key, if there is one: what it tells is not so any more. */
export function takeBackToast(key: string): void {
  if (toasts.some((toast) => toast.key === key)) replaceToasts(toasts.filter((toast) => toast.key !== key));
}

/** The same for all that say this, whatever they are about. */
export function takeBackToastsSaying(sentence: string): void {
  replaceToasts(toasts.filter(({ message }) => !message.includes(sentence)));
}

/** Calls the listener at once and after every change. Returns the function that ends it. */
export function subscribeToasts(listener: (toasts: readonly Toast[]) => void): () => void {
  listener(toasts);
  return listeners.add(listener);
}

function replaceToasts(next: readonly Toast[]): void {
  toasts = next;
  listeners.tell(next);
}
