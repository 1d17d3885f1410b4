/*
 * Asks git once where the folder's repository keeps its state, then watches those places and calls
 * the callback on each relevant event, without merging them. Nothing is watched if git finds no
 * repository, and closing also stops a start that is still waiting for git.
 */
import { type FSWatcher, watch } from "node:fs";
import { join, resolve } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";
import { TreeWatch } from "./tree-watch.js";

const STATE_FILES = ["HEAD", "index", "MERGE_HEAD", "packed-refs"];

/** Tells when a commit, a checkout or anything else has moved the repository around a folder. */
export class GitStateWatch {
  private readonly watchers: FSWatcher[] = [];
  private refs: TreeWatch | null = null;
  private isClosed = false;

  constructor(
    private readonly folder: string,
    private readonly notice: () => void,
  ) {}

  async start(): Promise<void> {
    const args = ["rev-parse", "--git-dir", "--git-common-dir"];
    const found = await gitRead(this.folder, args, { timeoutMs: 5_000 }).catch(() => null);
    if (found?.code !== 0 || this.isClosed) return;
    const folders = found.stdout
      .trimEnd()
      .split("\n")
      .map((path) => resolve(this.folder, path));
    // Both paths are the same in a main checkout, and the set prevents watching it twice. They
    // differ in a linked worktree.
    for (const folder of new Set(folders)) this.watchFiles(folder);
    // The common folder comes last in git's output, and branches are stored there.
    this.refs = new TreeWatch(join(folders.at(-1) ?? "", "refs"), {
      skip: (name) => name.endsWith(".lock"),
      report: this.notice,
      fail: () => undefined,
    });
    await this.refs.start();
  }

  close(): void {
    this.isClosed = true;
    for (const watcher of this.watchers) watcher.close();
    this.refs?.close();
  }

  private watchFiles(folder: string): void {
    try {
      const watcher = watch(folder, { persistent: false });
      watcher.on("change", (_, name) => {
        if (STATE_FILES.includes(String(name))) this.notice();
      });
      // Without a listener, Node would throw the error and end the process.
      watcher.on("error", () => undefined);
      this.watchers.push(watcher);
    } catch {
      // The page then learns of it by what it asks for anyway.
    }
  }
}
