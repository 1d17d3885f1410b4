import type { EditorView } from "@codemirror/view";
import type { RefObject } from "react";
import type { DiffKind } from "../model/tab-keys.js";

/** What the session's page can do with its workspace. */
export interface WorkspaceController {
  /** Returns the files with unsaved text. */
  dirtyPaths(): string[];
  /** Returns true if every file could be saved. */
  saveAll(): Promise<boolean>;
  /** Returns the paths that could not be saved. */
  savePaths(paths: readonly string[]): Promise<string[]>;
  /** Closes all files without saving them. */
  closeAll(): void;
  openDiff(path: string, compare: DiffKind, base?: string): void;
  openCommit(hash: string): void;
  openPreview(url: string): void;
  openFile(path: string): void;
  openAt(path: string, line?: number): void;
  activeFile(): string | null;
  /** Returns the editor of the file that is visible. Null if there is none. */
  activeView(): EditorView | null;
}

/** Null until the workspace is mounted. */
export type WorkspaceSlot = RefObject<WorkspaceController | null>;
