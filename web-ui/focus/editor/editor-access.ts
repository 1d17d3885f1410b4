import type { EditorView } from "@codemirror/view";

/** What a session's tools can do with its editor. */
export interface EditorAccess {
  /** The editor of the file that is visible. Null if there is none. */
  view(): EditorView | null;
  activeFile(): string | null;
  openAt(path: string, line?: number): void;
}
