import { storedValue } from "../../shell/sessions/stored-value.js";

const LINE_PX = 19.5;
const PADDING_PX = 12;
const MIN_HEIGHT_PX = 2 * LINE_PX + 2 * PADDING_PX;
export const MAX_HEIGHT_PX = 8 * LINE_PX + PADDING_PX;
/** The part of the drawer's height that is reserved for the list of notes. */
const NOTES_PX = 120;

export const composerHeight = storedValue(
  "voxbury.console.notesComposerHeight",
  (text) => readComposerHeight(text),
  (height) => String(Math.round(height)),
);

export function clampComposerHeight(height: number): number {
  return Math.min(MAX_HEIGHT_PX, Math.max(MIN_HEIGHT_PX, height));
}

export function readComposerHeight(text: string | null): number {
  return clampComposerHeight(Number.parseInt(text ?? "", 10) || MIN_HEIGHT_PX);
}

/** Returns the composer's maximum height in a drawer. `drawerHeight` is null until the drawer is measured. */
export function composerLimit(drawerHeight: number | null): number {
  return drawerHeight === null ? MAX_HEIGHT_PX : clampComposerHeight(drawerHeight - NOTES_PX);
}
