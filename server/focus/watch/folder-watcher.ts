import type { FocusWatchEvent } from "../../../common/focus/live-events.js";
import { errorCode } from "../../lib/file-error.js";
import { errorMessage } from "../../lib/log.js";
import { scanFolder } from "../../store/trust/folder-trust.js";
import type { FolderTrustScan } from "../../store/trust/types.js";
import { textOf } from "../git-path.js";
import { ignoredPaths, isInsideWorkTree } from "./ask-git.js";
import { changesBetween, readFileTimes } from "./file-times.js";
import { GitStateWatcher } from "./git-state-watcher.js";
import { TreeWatcher } from "./tree-watcher.js";
import { isHeavy } from "./walk-files.js";
import type { TreeChange } from "./watched-tree.js";

interface FolderWatcherOptions {
  batchMs?: number;
  pollMs?: number;
}

/** The name of a temporary file that a save from the editor creates. */
const SAVING = /^\..+\.voxbury-[0-9a-f]{12}\.tmp$/;

/** Reports changes to the files in a folder that git doesn't ignore, and to the folder's repository. */
export class FolderWatcher {
  private readonly files: TreeWatcher;
  private readonly repository: GitStateWatcher;
  private readonly pollMs: number;
  private isInRepository = false;
  /** The last trust scan of the folder. A different one means that git may find another repository, or none. */
  private scan: FolderTrustScan | null = null;
  private following: Promise<void> | null = null;
  private followTimer: NodeJS.Timeout | undefined;
  private isClosed = false;
  /** Settles once polling has started. Null as long as the system can watch the folder. */
  private polling: Promise<void> | null = null;
  private timer: NodeJS.Timeout | undefined;

  constructor(
    readonly realRoot: string,
    private readonly send: (event: FocusWatchEvent) => void,
    { batchMs = 50, pollMs = 5_000 }: FolderWatcherOptions = {},
  ) {
    this.pollMs = pollMs;
    this.files = new TreeWatcher(realRoot, {
      skips: (name) => isHeavy(name) || SAVING.test(name),
      batchMs,
      returnMs: pollMs,
      onChanges: (changes) => this.report(changes),
      onFailure: (error) => void this.poll(errorCode(error) ?? errorMessage(error)),
    });
    this.repository = new GitStateWatcher(realRoot, pollMs, () => send({ kind: "git", at: Date.now() }));
  }

  async start(): Promise<void> {
    await this.followRepository();
    await this.files.start();
    if (this.polling) await this.polling;
    else if (!this.isClosed) this.send({ kind: "watch", mode: "ok" });
    this.followLater();
  }

  /** Checks regularly for a new repository. Otherwise it would only be noticed after a file has changed. */
  private followLater(): void {
    if (this.isClosed) return;
    this.followTimer = setTimeout(async () => {
      await this.followRepository().catch(() => undefined);
      this.followLater();
    }, this.pollMs).unref();
  }

  private followRepository(): Promise<void> {
    this.following ??= this.askForRepository().finally(() => {
      this.following = null;
    });
    return this.following;
  }

  private async askForRepository(): Promise<void> {
    const scan = await scanFolder(this.realRoot);
    if (scan === this.scan) return;
    const isFirst = this.scan === null;
    this.scan = scan;
    // Assume that there is a repository if git fails. If the user hasn't allowed git here yet, no ignore rules apply,
    // but everything else works.
    this.isInRepository = await isInsideWorkTree(this.realRoot).catch(() => true);
    const isOther = await this.repository.follow();
    if (isOther && !isFirst && !this.isClosed) this.send({ kind: "git", at: Date.now() });
  }

  /** Reads the folder at regular intervals instead of watching it. */
  poll(reason: string): Promise<void> {
    this.polling ??= this.beginPolling(reason);
    return this.polling;
  }

  async close(): Promise<void> {
    this.isClosed = true;
    clearTimeout(this.timer);
    clearTimeout(this.followTimer);
    this.files.close();
    this.repository.close();
  }

  private async beginPolling(reason: string): Promise<void> {
    this.files.close();
    if (this.isClosed) return;
    let known = await readFileTimes(this.realRoot);
    const checkLater = () => {
      if (this.isClosed) return;
      this.timer = setTimeout(async () => {
        const now = await readFileTimes(this.realRoot);
        await this.report(changesBetween(known, now));
        known = now;
        checkLater();
      }, this.pollMs).unref();
    };
    if (!this.isClosed) this.send({ kind: "watch", mode: "polling", reason });
    checkLater();
  }

  private async report(changes: readonly TreeChange[]): Promise<void> {
    await this.followRepository();
    const paths = changes.map(({ path }) => path);
    const ignored = this.isInRepository ? await ignoredPaths(this.realRoot, paths) : new Set();
    const at = Date.now();
    for (const { change, path } of changes) {
      if (!this.isClosed && !ignored.has(path)) this.send({ kind: "fs", change, path: textOf(path), at });
    }
  }
}
