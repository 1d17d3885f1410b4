import type { GitPath } from "../git-path.js";
import { type TreeChange, WatchedTree } from "./watched-tree.js";

export interface TreeWatcherOptions {
  /** Files and folders of these names don't exist for the watcher. */
  skips(name: string): boolean;
  /** What happens within this time is told together, each path once. */
  batchMs: number;
  /** How often a top folder that is gone is looked for. */
  returnMs: number;
  /** What happens while it works is told afterwards. */
  onChanges(changes: readonly TreeChange[]): void | Promise<void>;
  /** The system gives no more watches. Nothing is told from then on. */
  onFailure(error: unknown): void;
}

/** With so many events at once, the system may have dropped others; it does not say so. */
const MANY_EVENTS = 10_000;

/** Tells what changes below a folder. */
export class TreeWatcher {
  private readonly tree: WatchedTree;
  private touched = new Set<GitPath>();
  private events = 0;
  private timer: NodeJS.Timeout | undefined;
  private isLooking = false;
  private isClosed = false;

  constructor(
    root: string,
    private readonly options: TreeWatcherOptions,
  ) {
    this.tree = new WatchedTree(root, options.skips, (path) => {
      // The top folder is looked at each time.
      if (path) this.touched.add(path);
      this.events += path === null ? MANY_EVENTS : 1;
      this.lookIn(options.batchMs);
    });
  }

  /** Resolves when all folders are watched. What is there by then is no change. */
  start(): Promise<void> {
    return this.whileLooking(() => this.tree.start());
  }

  close(): void {
    this.isClosed = true;
    clearTimeout(this.timer);
    this.tree.close();
  }

  private lookIn(ms: number): void {
    if (this.timer || this.isLooking || this.isClosed) return;
    this.timer = setTimeout(() => {
      this.timer = undefined;
      void this.look();
    }, ms).unref();
  }

  private async look(): Promise<void> {
    const [touched, events] = [this.touched, this.events];
    this.touched = new Set();
    this.events = 0;
    await this.whileLooking(async () => {
      await this.tree.lookAtTop();
      await this.tree.lookAt(touched);
      if (events >= MANY_EVENTS) await this.tree.lookEverywhere();
      const changes = this.tree.takeChanges();
      if (changes.length > 0 && !this.isClosed) await this.options.onChanges(changes);
    });
  }

  /** One look at a time; what happens meanwhile has the next. */
  private async whileLooking(work: () => Promise<void>): Promise<void> {
    this.isLooking = true;
    try {
      await work();
    } catch (error) {
      if (!this.isClosed) {
        this.close();
        this.options.onFailure(error);
      }
    } finally {
      this.isLooking = false;
    }
    if (this.events > 0) this.lookIn(this.options.batchMs);
    else if (!this.tree.isThere) this.lookIn(this.options.returnMs);
  }
}
