import { useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";

interface OpenDocumentation {
  /** A page, or a page and a section. If it is missing, the first guide opens. */
  ref?: string;
}

let open: OpenDocumentation | null = null;
const listeners = new Listeners();

/** Opens the documentation from any screen. Takes a page, or a page and a section such as "home#filters". */
export function openDocumentation(ref?: string): void {
  show({ ref });
}

export function closeDocumentation(): void {
  show(null);
}

export function isDocumentationOpen(): boolean {
  return open !== null;
}

export function useOpenDocumentation(): OpenDocumentation | null {
  return useSyncExternalStore(listeners.add, () => open);
}

function show(next: OpenDocumentation | null): void {
  open = next;
  listeners.tell();
}
