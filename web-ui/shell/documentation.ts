import { useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";

interface OpenDocumentation {
  /** A page, or page and section. Without one, the first guide opens. */
  ref?: string;
}

let open: OpenDocumentation | null = null;
const listeners = new Listeners();

/** For every screen; the app root draws it. Takes a page, or page and section: "home#filters". */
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
