import type { Extension } from "@codemirror/state";

/** The key map comes with the Focus code editor. Until then its choice leaves the standard keys as they are. */
export function jetbrainsKeys(): Extension {
  return [];
}
