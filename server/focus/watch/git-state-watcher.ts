import { join, resolve } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";
import { TreeWatcher } from "./tree-watcher.js";

/** The files in a git folder that change with commits, checkouts, staging and merges. */
const STATE_FILES = ["HEAD", "index", "MERGE_HEAD", "packed-refs"];
const CHECK_LIMIT_MS = 5_000;
const NOTICE_MS = 100;

/** Reports changes to the state of a folder's repository. */
export class GitStateWatcher {
  private watchers: TreeWatcher[] = [];
  /** Git's output with the folders that are being watched. Empty if there are none. */
  private watched = "";
  private notice: NodeJS.Timeout | undefined;
  private isClosed = false;

  constructor(
    private readonly folder: string,
    private readonly returnMs: number,
    private readonly onChange: () => void,
  ) {}

  /** Watches the repository that git finds now, if any. Returns whether it is a different one than before. */
  async follow(): Promise<boolean> {
    const args = ["rev-parse", "--git-dir", "--git-common-dir"];
    const result = await gitRead(this.folder, args, { timeoutMs: CHECK_LIMIT_MS }).catch(() => null);
    const found = result?.code === 0 ? result.stdout : "";
    if (found === this.watched || this.isClosed) return false;
    for (const watcher of this.watchers) watcher.close();
    this.watchers = [];
    this.watched = found;
    if (found) await this.watchRepository(found);
    return true;
  }

  private async watchRepository(found: string): Promise<void> {
    const [gitDir = ".", commonDir = "."] = found.split("\n").map((line) => resolve(this.folder, line));
    this.watchers = [
      ...Array.from(new Set([gitDir, commonDir]), (folder) =>
        this.watch(folder, (name) => !STATE_FILES.includes(name)),
      ),
      this.watch(join(commonDir, "refs"), (name) => name.endsWith(".lock")),
    ];
    await Promise.all(this.watchers.map((watcher) => watcher.start()));
  }

  close(): void {
    this.isClosed = true;
    clearTimeout(this.notice);
    for (const watcher of this.watchers) watcher.close();
  }

  private watch(folder: string, skips: (name: string) => boolean): TreeWatcher {
    return new TreeWatcher(folder, {
      skips,
      batchMs: 0,
      returnMs: this.returnMs,
      onChanges: () => {
        this.notice ??= setTimeout(() => {
          this.notice = undefined;
          this.onChange();
        }, NOTICE_MS);
      },
      // Ignore a failure, because file changes are still reported, and the page then reloads the git status as well.
      onFailure: () => undefined,
    });
  }
}
