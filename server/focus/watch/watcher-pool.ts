import type { FocusWatchEvent } from "../../../common/focus/live-events.js";
import { errorMessage } from "../../lib/log.js";
import { FolderWatcher } from "./folder-watcher.js";

type Listener = (event: FocusWatchEvent) => void;
type PooledWatcher = Pick<FolderWatcher, "start" | "poll" | "close">;

interface Entry {
  watcher: PooledWatcher;
  listeners: Set<Listener>;
  closeTimer?: NodeJS.Timeout;
  started: Promise<void>;
}

const GRACE_MS = 30_000;

/** Shares one watcher per folder between all its listeners. */
export class WatcherPool {
  private readonly entries = new Map<string, Entry>();

  constructor(
    /** How long a watcher stays after its last listener has left, so that a window that reloads finds it again. */
    private readonly graceMs = GRACE_MS,
    private readonly makeWatcher: (folder: string, send: Listener) => PooledWatcher = (folder, send) =>
      new FolderWatcher(folder, send),
  ) {}

  /**
   * Calls the listener for each event in a folder, which must be a real path. Returns a function that removes the
   * listener; calling it again does nothing.
   */
  acquire(folder: string, listener: Listener): () => void {
    const entry = this.entries.get(folder) ?? this.open(folder);
    clearTimeout(entry.closeTimer);
    // Wrap the listener, because two callers may pass the same function.
    const own: Listener = (event) => listener(event);
    entry.listeners.add(own);
    return () => {
      if (entry.listeners.delete(own) && entry.listeners.size === 0) this.closeLater(folder, entry);
    };
  }

  /** Resolves once the folder is being watched, or immediately if it has no listeners. */
  async whenReady(folder: string): Promise<void> {
    await this.entries.get(folder)?.started;
  }

  async closeAll(): Promise<void> {
    const entries = [...this.entries.values()];
    this.entries.clear();
    for (const { closeTimer } of entries) clearTimeout(closeTimer);
    await Promise.all(entries.map(({ watcher }) => watcher.close()));
  }

  private open(folder: string): Entry {
    const listeners = new Set<Listener>();
    const watcher = this.makeWatcher(folder, (event) => {
      for (const listener of [...listeners]) listener(event);
    });
    // Start the watcher later, because the listener for its first event is only added after this.
    const started = Promise.resolve()
      .then(() => watcher.start())
      .catch((error: unknown) => watcher.poll(errorMessage(error)));
    const entry: Entry = { watcher, listeners, started };
    this.entries.set(folder, entry);
    return entry;
  }

  private closeLater(folder: string, entry: Entry): void {
    if (this.entries.get(folder) !== entry) return;
    entry.closeTimer = setTimeout(() => {
      this.entries.delete(folder);
      void entry.watcher.close();
    }, this.graceMs).unref();
  }
}
