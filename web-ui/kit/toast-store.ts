import { Listeners } from "./listeners.js";
export type ToastTone = "info" | "success" | "error" | "warn";

export interface ToastAction {
  label: string;
  run: () => void;
}

export interface ToastOptions {
  /** Stays until the user removes it: for the end of long work, and for what asks somebody to do something. */
  sticky?: boolean;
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

/** A notice in the corner of the window. It goes by itself, or when the user removes it. */
export function showToast(message: string, tone: ToastTone = "info", options: ToastOptions = {}): void {
  lastId += 1;
  replaceToasts([...toasts, { ...options, id: lastId, message, tone }]);
}

/** For the host only: a caller can't take a notice back. */
export function dismissToast(id: number): void {
  replaceToasts(toasts.filter((toast) => toast.id !== id));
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
