import type { FocusWatchEvent } from "../../../common/focus/live-events.js";

/** One watcher for each folder, shared by all who listen. */
export interface WatcherPool {
  /** Gives the function that ends the listening; calling it again does nothing. */
  acquire(folder: string, listener: (event: FocusWatchEvent) => void): () => void;
  whenReady(folder: string): Promise<void>;
  closeAll(): Promise<void>;
}
