import type { EditorView } from "@codemirror/view";

/** What the tools beside a session get of its editor. */
export interface EditorAccess {
  /** Of the file that shows; null when there is none. */
  view(): EditorView | null;
  activeFile(): string | null;
  openAt(path: string, line?: number): void;
}
