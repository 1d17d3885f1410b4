import type { FocusWatchEvent } from "../../../common/focus/live-events.js";
import { FolderWatcher } from "./folder-watcher.js";

type Listener = (event: FocusWatchEvent) => void;
type Watcher = Pick<FolderWatcher, "start" | "close">;

interface Watched {
  watcher: Watcher;
  listeners: Set<Listener>;
  closing: NodeJS.Timeout | null;
  started: Promise<void>;
}

const GRACE_MS = 30_000;

/** One watcher for each folder, shared by all who listen. */
export class WatcherPool {
  private readonly watched = new Map<string, Watched>();

  constructor(
    private readonly graceMs = GRACE_MS,
    private readonly makeWatcher = (realRoot: string, listener: Listener): Watcher =>
      new FolderWatcher(realRoot, listener),
  ) {}

  /** Gives the function that ends the listening; calling it again does nothing. */
  acquire(folder: string, listener: Listener): () => void {
    const entry = this.watched.get(folder) ?? this.watch(folder);
    if (entry.closing) clearTimeout(entry.closing);
    entry.closing = null;
    // Its own object for each call: one listener may listen twice.
    const own: Listener = (event) => listener(event);
    entry.listeners.add(own);
    return () => {
      if (!entry.listeners.delete(own) || entry.listeners.size > 0) return;
      // Another window on the folder often opens soon.
      entry.closing = setTimeout(() => {
        if (this.watched.get(folder) === entry) this.watched.delete(folder);
        entry.watcher.close();
      }, this.graceMs).unref();
    };
  }

  async whenReady(folder: string): Promise<void> {
    await this.watched.get(folder)?.started;
  }

  async closeAll(): Promise<void> {
    const entries = [...this.watched.values()];
    this.watched.clear();
    for (const { closing, watcher, listeners } of entries) {
      if (closing) clearTimeout(closing);
      listeners.clear();
      watcher.close();
    }
  }

  private watch(folder: string): Watched {
    const listeners = new Set<Listener>();
    const tell = (event: FocusWatchEvent) => {
      for (const listener of [...listeners]) listener(event);
    };
    const watcher = this.makeWatcher(folder, tell);
    const started = watcher.start().catch((error: unknown) => {
      const reason = error instanceof Error ? error.message : String(error);
      tell({ kind: "watch", mode: "polling", reason });
    });
    const entry: Watched = { watcher, listeners, closing: null, started };
    this.watched.set(folder, entry);
    return entry;
  }
}
