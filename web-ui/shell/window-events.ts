import { writeOwnStored } from "./stored.js";

/** How any screen asks the frame to go somewhere, without knowing it. Each with what it carries. */
export interface WindowEvents {
  /** On its board, unless `search` is false: then the card itself opens. */
  "voxbury:open-board-card": { slug: string; cardId: string; search?: boolean };
  /** The values are fields of the board's New Task dialog, which alone knows them. */
  "voxbury:open-project": { projectId: string };
  "voxbury:open-new-card": { slug: string; initialValues: object };
  "voxbury:open-focus": null;
  "voxbury:open-studio-design": { designId: string };
  "voxbury:open-cowork-item": { itemId: string };
  "voxbury:open-site-update": { siteId: string };
  "voxbury:leave-project": { projectId: string };
}

/** Which session the Focus screen opens. */
export const LAST_FOCUS_SESSION_KEY = "focus:lastSessionId";

function send<Name extends keyof WindowEvents>(
  name: Name,
  detail: WindowEvents[Name],
  target: EventTarget = window,
): void {
  target.dispatchEvent(new CustomEvent(name, { detail }));
}

/** For the frame. Returns the function that removes the listener. */
export function onWindowEvent<Name extends keyof WindowEvents>(
  name: Name,
  handler: (detail: WindowEvents[Name]) => void,
  target: EventTarget = window,
): () => void {
  const listener = (event: Event) => event instanceof CustomEvent && handler(event.detail);
  target.addEventListener(name, listener);
  return () => target.removeEventListener(name, listener);
}

/** The project's id or slug. */
export function openBoardCard(slug: string, cardId: string, target?: EventTarget): void {
  send("voxbury:open-board-card", { slug, cardId }, target);
}

/** Its own screen, for who was called to it. */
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

/** After its removal: the board of a project that is gone would stay, and fail. */
export function leaveProject(projectId: string, target?: EventTarget): void {
  send("voxbury:leave-project", { projectId }, target);
}

/** The design that an address names after its "#". */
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
