import { writeOwnStored } from "./stored.js";

/**
 * The events with which any screen asks the page to open something else, and what each of them contains.
 * `initialValues` are fields of the board's New Task dialog.
 */
export interface WindowEvents {
  /** Searches the board for the card. If `search` is false, the card itself opens. */
  "voxbury:open-board-card": { slug: string; cardId: string; search?: boolean };
  "voxbury:open-project": { projectId: string };
  "voxbury:open-new-card": { slug: string; initialValues: object };
  "voxbury:open-focus": null;
  "voxbury:open-studio-design": { designId: string };
  "voxbury:open-cowork-item": { itemId: string };
  "voxbury:open-site-update": { siteId: string };
  "voxbury:leave-project": { projectId: string };
}

/** The storage key of the session that the Focus screen opens. */
export const LAST_FOCUS_SESSION_KEY = "focus:lastSessionId";

function send<Name extends keyof WindowEvents>(
  name: Name,
  detail: WindowEvents[Name],
  target: EventTarget = window,
): void {
  target.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Calls the handler for each event with this name. Returns the function that removes it. */
export function onWindowEvent<Name extends keyof WindowEvents>(
  name: Name,
  handler: (detail: WindowEvents[Name]) => void,
  target: EventTarget = window,
): () => void {
  const listener = (event: Event) => event instanceof CustomEvent && handler(event.detail);
  target.addEventListener(name, listener);
  return () => target.removeEventListener(name, listener);
}

/** Searches the project's board for the card. `slug` is the project's id or slug. */
export function openBoardCard(slug: string, cardId: string, target?: EventTarget): void {
  send("voxbury:open-board-card", { slug, cardId }, target);
}

/** Opens the card's own screen, for instance from a notification about the card. */
export function openCard(slug: string, cardId: string): void {
  send("voxbury:open-board-card", { slug, cardId, search: false });
}

export function openProjectBoard(projectId: string): void {
  send("voxbury:open-project", { projectId });
}

export function openNewCard(slug: string, initialValues: object, target?: EventTarget): void {
  send("voxbury:open-new-card", { slug, initialValues }, target);
}

export function openFocusSession(sessionId: string, target?: EventTarget): void {
  writeOwnStored(LAST_FOCUS_SESSION_KEY, sessionId);
  send("voxbury:open-focus", null, target);
}

export function openStudioDesign(designId: string, target?: EventTarget): void {
  send("voxbury:open-studio-design", { designId }, target);
}

export function openCoworkItem(itemId: string, target?: EventTarget): void {
  send("voxbury:open-cowork-item", { itemId }, target);
}

export function openSiteUpdate(siteId: string, target?: EventTarget): void {
  send("voxbury:open-site-update", { siteId }, target);
}

/** Call this after removing a project. Otherwise its board would stay open and fail. */
export function leaveProject(projectId: string, target?: EventTarget): void {
  send("voxbury:leave-project", { projectId }, target);
}

/** Returns the design in an address such as "#/studio/<id>". Null if there is none. */
export function studioDesignFromHash(hash: string): string | null {
  const id = /^#\/studio\/([^/?#]+)$/.exec(hash)?.[1];
  try {
    return id ? decodeURIComponent(id) : null;
  } catch {
    return null;
  }
}

export function studioDesignHash(designId: string): string {
  return `#/studio/${encodeURIComponent(designId)}`;
}
