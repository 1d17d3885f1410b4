import type { EditorView } from "@codemirror/view";
import type { RefObject } from "react";
import type { DiffKind } from "../model/tab-keys.js";

/** What the session's page asks of the workspace in it. */
export interface WorkspaceController {
  /** Files whose text in an editor is not saved. */
  dirtyPaths(): string[];
  /** True when every file could be saved. */
  saveAll(): Promise<boolean>;
  /** Gives those that could not be saved. */
  savePaths(paths: readonly string[]): Promise<string[]>;
  /** Closes all files without saving them. */
  closeAll(): void;
  openDiff(path: string, compare: DiffKind, base?: string): void;
  openCommit(hash: string): void;
  openPreview(url: string): void;
  openFile(path: string): void;
  openAt(path: string, line?: number): void;
  activeFile(): string | null;
  /** Of the file that shows. */
  activeView(): EditorView | null;
}

/** Null until there is a workspace. */
export type WorkspaceSlot = RefObject<WorkspaceController | null>;
