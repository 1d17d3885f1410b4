import { type BigIntStats, type FSWatcher, watch } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { sep } from "node:path";
import type { FocusFileChange } from "../../../common/focus/live-events.js";
import { errorCode } from "../../lib/file-error.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { folderOf, type GitPath, joinPath, nameOf, onDisk } from "../git-path.js";

export interface TreeChange {
  change: FocusFileChange;
  path: GitPath;
}

type Kind = "file" | "folder";

interface Folder {
  /** Distinguishes the folder from a later one with the same name, which must be watched again. */
  identity: string;
  watcher: FSWatcher | null;
  /** What was in the folder when it was last read. */
  entries: Map<string, Kind>;
}

/** Whether each folder needs its own watcher. On macOS and Windows, a single watcher covers all subfolders. */
const WATCHES_EACH_FOLDER = !["darwin", "win32"].includes(process.platform);
const OUT_OF_WATCHES = ["ENOSPC", "EMFILE"];

/**
 * The known content of a folder and its subfolders. Events of the system only show which paths to check. Changes are
 * found by comparing, so events may come late, twice or in another order.
 */
export class WatchedTree {
  private readonly folders = new Map<GitPath, Folder>();
  /** The previous and the current state of the paths that were checked. */
  private seen = new Map<GitPath, { was: Kind | undefined; now: Kind | undefined }>();
  private isStarted = false;
  private isClosed = false;

  constructor(
    private readonly root: string,
    /** Whether to ignore files and folders with this name. */
    private readonly skips: (name: string) => boolean,
    /** Called when something has happened at a path, or at an unknown path if it is null. */
    private readonly onEvent: (path: GitPath | null) => void,
  ) {}

  /** Whether the top folder existed at the last check. */
  get isThere(): boolean {
    return this.folders.has("");
  }

  /** Reads what exists, without reporting it as a change. */
  async start(): Promise<void> {
    await this.enter("");
    this.isStarted = true;
  }

  close(): void {
    this.isClosed = true;
    for (const { watcher } of this.folders.values()) watcher?.close();
    this.folders.clear();
  }

  /** Returns the changes that were found since the last call. */
  takeChanges(): TreeChange[] {
    const changes: TreeChange[] = [];
    for (const [path, { was, now }] of this.seen) {
      const change = changeOf(was, now);
      if (change) changes.push({ change, path });
    }
    this.seen = new Map();
    return changes;
  }

  /**
   * Checks whether the top folder was replaced, for example because the project was cloned again. The system doesn't
   * report that.
   */
  async lookAtTop(): Promise<void> {
    const stats = await this.statsOf("");
    if (stats && identityOf(stats) === this.folders.get("")?.identity) return;
    this.leave("");
    await this.enter("");
  }

  async lookAt(paths: Iterable<GitPath>): Promise<void> {
    const names = new Map<GitPath, string[]>();
    for (const path of paths) {
      const siblings = names.get(folderOf(path));
      if (siblings) siblings.push(nameOf(path));
      else names.set(folderOf(path), [nameOf(path)]);
    }
    // Check outer folders first. If one of them is new or gone, this also covers its content.
    const folders = [...names].sort(([a], [b]) => a.length - b.length);
    for (const [folder, touched] of folders) await this.lookInto(folder, touched);
  }

  /** Checks all folders. Call this if events may have been lost. */
  async lookEverywhere(): Promise<void> {
    const folders = [...this.folders];
    const paths = await mapInParallel(folders, FILES_AT_ONCE, async ([folder, { entries }]) => {
      const now = new Map((await this.read(folder)).map((entry) => [entry.name, kindOf(entry)]));
      const names = new Set([...entries.keys(), ...now.keys()]);
      const mayDiffer = (name: string) => now.get(name) !== "file" || entries.get(name) !== "file";
      return [...names].filter(mayDiffer).map((name) => joinPath(folder, name));
    });
    await this.lookAt(paths.flat());
  }

  private async lookInto(folder: GitPath, names: readonly string[]): Promise<void> {
    const entries = this.folders.get(folder)?.entries;
    if (!entries) return;
    const found = await mapInParallel(names, FILES_AT_ONCE, (name) => this.statsOf(joinPath(folder, name)));
    for (const [at, name] of names.entries()) {
      const path = joinPath(folder, name);
      const stats = found[at] ?? null;
      const was = entries.get(name);
      const now = stats ? kindOf(stats) : undefined;
      if (was === "folder") {
        if (stats && now === "folder" && identityOf(stats) === this.folders.get(path)?.identity) continue;
        this.leave(path);
      }
      this.note(path, was, now);
      if (now) entries.set(name, now);
      else entries.delete(name);
      if (now === "folder") await this.enter(path);
    }
  }

  /**
   * Watches a folder and all its subfolders, and reads what is in them. Only handles a few at a time, so that other
   * work isn't blocked.
   */
  private async enter(path: GitPath): Promise<void> {
    for (let level = [path]; level.length > 0; ) {
      const below = await mapInParallel(level, FILES_AT_ONCE, (each) => this.enterOne(each));
      level = below.flat();
    }
  }

  /** Watches and reads a single folder. Returns its subfolders. */
  private async enterOne(path: GitPath): Promise<GitPath[]> {
    // Keep this order: first read the folder's stats, then watch it, then read its content. A change in between is then
    // noticed either through the parent folder or by the new watcher.
    const stats = await this.statsOf(path);
    if (!stats?.isDirectory() || this.isClosed) return [];
    const isCovered = !WATCHES_EACH_FOLDER && path !== "";
    const watcher = isCovered ? null : this.watch(path);
    // A folder that can't be read gets no identity, so that it counts as new once it can be read.
    const identity = watcher || isCovered ? identityOf(stats) : "";
    const entries = new Map<string, Kind>();
    this.folders.set(path, { identity, watcher, entries });

    const below: GitPath[] = [];
    for (const entry of await this.read(path)) {
      const kind = kindOf(entry);
      entries.set(entry.name, kind);
      this.note(joinPath(path, entry.name), undefined, kind);
      if (kind === "folder") below.push(joinPath(path, entry.name));
    }
    return below;
  }

  /** Forgets a folder that was deleted or replaced, with everything in it. */
  private leave(path: GitPath): void {
    const folder = this.folders.get(path);
    folder?.watcher?.close();
    this.folders.delete(path);
    for (const [name, kind] of folder?.entries ?? []) {
      if (kind === "folder") this.leave(joinPath(path, name));
      this.note(joinPath(path, name), kind, undefined);
    }
  }

  private note(path: GitPath, was: Kind | undefined, now: Kind | undefined): void {
    if (!this.isStarted) return;
    const earlier = this.seen.get(path);
    if (earlier) earlier.now = now;
    else this.seen.set(path, { was, now });
  }

  /**
   * Watches a folder. Null if it no longer exists or can't be read. Throws if the system can't watch any more folders.
   */
  private watch(path: GitPath): FSWatcher | null {
    try {
      const options = { encoding: "latin1", persistent: false, recursive: !WATCHES_EACH_FOLDER } as const;
      const watcher = watch(onDisk(this.root, path), options, (_, name) => {
        const below = name && (sep === "/" ? name : name.replaceAll(sep, "/"));
        if (!below?.split("/").some(this.skips)) this.onEvent(below && joinPath(path, below));
      });
      return watcher.on("error", () => this.onEvent(path));
    } catch (error) {
      if (OUT_OF_WATCHES.includes(errorCode(error) ?? "")) throw error;
      return null;
    }
  }

  private async read(path: GitPath) {
    const options = { withFileTypes: true, encoding: "latin1" } as const;
    const entries = await readdir(onDisk(this.root, path), options).catch(() => []);
    return entries.filter(({ name }) => !this.skips(name));
  }

  private statsOf(path: GitPath): Promise<BigIntStats | null> {
    return lstat(onDisk(this.root, path), { bigint: true }).catch(() => null);
  }
}

const kindOf = (entry: { isDirectory(): boolean }): Kind => (entry.isDirectory() ? "folder" : "file");

/** Returns the change to report. Null if there is none. A replaced folder is reported through the files in it. */
function changeOf(was: Kind | undefined, now: Kind | undefined): FocusFileChange | null {
  if (now === "file") return was === "file" ? "change" : "add";
  if (now === "folder") return was === "folder" ? null : "addDir";
  if (was === "file") return "unlink";
  return was === "folder" ? "unlinkDir" : null;
}

/**
 * Identifies a folder by its inode and its creation time, because the system may reuse the inode for the next folder.
 */
function identityOf({ ino, birthtimeNs }: BigIntStats): string {
  return `${ino}:${birthtimeNs}`;
}
