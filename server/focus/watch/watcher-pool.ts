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

/** One watcher for each folder, shared by all who listen. */
export class WatcherPool {
  private readonly entries = new Map<string, Entry>();

  constructor(
    /** A watcher outlives its last listener by this: a window that reloads finds it again. */
    private readonly graceMs = GRACE_MS,
    private readonly makeWatcher: (folder: string, send: Listener) => PooledWatcher = (folder, send) =>
      new FolderWatcher(folder, send),
  ) {}

  /** `folder` is a real path. Gives the function that ends the listening; calling it again does nothing. */
  acquire(folder: string, listener: Listener): () => void {
    const entry = this.entries.get(folder) ?? this.open(folder);
    clearTimeout(entry.closeTimer);
    // Two who hand in the same function are still two.
    const own: Listener = (event) => listener(event);
    entry.listeners.add(own);
    return () => {
      if (entry.listeners.delete(own) && entry.listeners.size === 0) this.closeLater(folder, entry);
    };
  }

  /** Resolves when the folder is watched, at once where nobody listens. */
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
    // The first event has to find its listener, which joins after this.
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
