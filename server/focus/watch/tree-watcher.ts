import type { GitPath } from "../git-path.js";
import { type TreeChange, WatchedTree } from "./watched-tree.js";

export interface TreeWatcherOptions {
  /** Whether to ignore files and folders with this name. */
  skips(name: string): boolean;
  /** Changes within this time are reported together, and each path only once. */
  batchMs: number;
  /** How often to check whether a missing top folder exists again. */
  returnMs: number;
  /** Changes that happen while this runs are reported afterwards. */
  onChanges(changes: readonly TreeChange[]): void | Promise<void>;
  /** Called if the system can't watch any more folders. Nothing is reported from then on. */
  onFailure(error: unknown): void;
}

/** With this many events at once, the system may have dropped others without saying so. */
const MANY_EVENTS = 10_000;

/** Reports what changes in a folder, at any depth. */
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
      // Don't note the top folder, because it is checked each time anyway.
      if (path) this.touched.add(path);
      this.events += path === null ? MANY_EVENTS : 1;
      this.lookIn(options.batchMs);
    });
  }

  /** Resolves once all folders are being watched. Files that exist by then aren't reported. */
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

  /** Runs one check at a time. Changes during a check are handled by the next one. */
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
