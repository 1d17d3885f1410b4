import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { FocusFileChange, FocusWatchEvent } from "../../../common/focus/live-events.js";
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { ignoredPaths, isInsideWorkTree } from "./ask-git.js";
import { GitStateWatch } from "./git-state-watch.js";
import { TreeWatch } from "./tree-watch.js";
import { walkFiles } from "./walk-files.js";

const BATCH_MS = 50;
const GIT_NOTICE_MS = 100;
const POLL_MS = 5_000;
const MAX_POLLED = 50_000;

const heavy: ReadonlySet<string> = new Set(HEAVY_FOLDER_NAMES);
/** What a save from the editor is written to before it takes the file's place. */
const SAVING = /^\..+\.voxbury-[0-9a-f]{12}\.tmp$/;

/** Reports what changes in a working folder and in its repository. */
export class FolderWatcher {
  private pending = new Map<string, FocusFileChange>();
  private isInRepo = false;
  private isClosed = false;
  private batch: NodeJS.Timeout | null = null;
  private gitNotice: NodeJS.Timeout | null = null;
  private poll: NodeJS.Timeout | null = null;
  private files: TreeWatch | null = null;
  private git: GitStateWatch | null = null;
  /** When the system can't watch: the files as they were at the last look. */
  private seen: ReadonlyMap<string, number> = new Map();

  constructor(
    readonly realRoot: string,
    private readonly onEvent: (event: FocusWatchEvent) => void,
    private readonly options: { batchMs?: number; pollMs?: number } = {},
  ) {}

  async start(): Promise<void> {
    // A folder that git may not be asked about yet can well lie in a repository.
    this.isInRepo = await isInsideWorkTree(this.realRoot).catch(() => true);
    let failure: Promise<void> | null = null;
    this.files = new TreeWatch(this.realRoot, {
      skip: (name) => heavy.has(name) || SAVING.test(name),
      report: (change, path) => this.queue(change, path),
      fail: (code) => {
        failure ??= this.startPolling(code);
      },
    });
    try {
      await this.files.start();
    } catch (error) {
      failure ??= this.startPolling(error instanceof Error ? error.message : String(error));
    }
    if (failure) await failure;
    else this.send({ kind: "watch", mode: "ok" });
    if (!this.isInRepo || this.isClosed) return;
    this.git = new GitStateWatch(this.realRoot, () => this.noticeGit());
    await this.git.start();
  }

  close(): void {
    this.isClosed = true;
    for (const timer of [this.batch, this.gitNotice, this.poll]) if (timer) clearTimeout(timer);
    this.files?.close();
    this.git?.close();
  }

  private send(event: FocusWatchEvent): void {
    if (!this.isClosed) this.onEvent(event);
  }

  private queue(change: FocusFileChange, path: string): void {
    if (this.isClosed) return;
    const isStillNew = this.pending.get(path) === "add" && change === "change";
    if (!isStillNew) this.pending.set(path, change);
    this.batch ??= setTimeout(() => {
      this.batch = null;
      void this.flush();
    }, this.options.batchMs ?? BATCH_MS).unref();
  }

  private async flush(): Promise<void> {
    const changes = [...this.pending];
    this.pending = new Map();
    const bytes = changes.map(([path]) => Buffer.from(path).toString("latin1"));
    const ignored = this.isInRepo ? await ignoredPaths(this.realRoot, bytes) : new Set<string>();
    const at = Date.now();
    changes.forEach(([path, change], index) => {
      if (!ignored.has(bytes[index] ?? "")) this.send({ kind: "fs", change, path, at });
    });
  }

  private noticeGit(): void {
    if (this.isClosed) return;
    this.gitNotice ??= setTimeout(() => {
      this.gitNotice = null;
      this.send({ kind: "git", at: Date.now() });
    }, GIT_NOTICE_MS).unref();
  }

  private async startPolling(reason: string): Promise<void> {
    this.seen = await timesOf(this.realRoot);
    this.send({ kind: "watch", mode: "polling", reason });
    this.pollLater();
  }

  private pollLater(): void {
    if (this.isClosed) return;
    this.poll = setTimeout(async () => {
      const now = await timesOf(this.realRoot).catch(() => this.seen);
      for (const [path, time] of now) {
        const before = this.seen.get(path);
        if (before === undefined) this.queue("add", path);
        else if (before !== time) this.queue("change", path);
      }
      for (const path of this.seen.keys()) if (!now.has(path)) this.queue("unlink", path);
      this.seen = now;
      this.pollLater();
    }, this.options.pollMs ?? POLL_MS).unref();
  }
}

async function timesOf(folder: string): Promise<ReadonlyMap<string, number>> {
  const { paths } = await walkFiles(folder, MAX_POLLED);
  const times = await mapSideBySide(paths, FILES_AT_ONCE, async (path): Promise<[string, number][]> => {
    const stats = await stat(join(folder, path)).catch(() => null);
    return stats?.isFile() ? [[path, stats.mtimeMs]] : [];
  });
  return new Map(times.flat());
}
