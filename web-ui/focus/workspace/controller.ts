import type { RefObject } from "react";

/** What the session's page asks of the workspace in it. */
export interface WorkspaceController {
  /** Files whose text in an editor is not saved. */
  dirtyPaths(): string[];
  /** True when every file could be saved. */
  saveAll(): Promise<boolean>;
  openPreview(url: string): void;
}

/** Null until there is a workspace. */
export type WorkspaceSlot = RefObject<WorkspaceController | null>;
