import { type BigIntStats, type FSWatcher, watch } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { sep } from "node:path";
import type { FocusFileChange } from "../../../common/focus/live-events.js";
import { errorCode } from "../../lib/file-error.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { folderOf, type GitPath, joined, nameOf, onDisk } from "../git-path.js";

export interface TreeChange {
  change: FocusFileChange;
  path: GitPath;
}

type Kind = "file" | "folder";

interface Folder {
  /** Tells it from a later folder of the same name, which needs a watch of its own. */
  identity: string;
  watcher: FSWatcher | null;
  /** What was in it when it was last looked at. */
  entries: Map<string, Kind>;
}

/** Elsewhere one watch covers all that lies below. */
const WATCHES_EACH_FOLDER = !["darwin", "win32"].includes(process.platform);
const OUT_OF_WATCHES = ["ENOSPC", "EMFILE"];

/**
 * What is known of a folder and of all below it. The system's events only say where to look again: what changed is told
 * by what is there now beside what was there before. So they may come late, twice or in another order.
 */
export class WatchedTree {
  private readonly folders = new Map<GitPath, Folder>();
  /** What was and what is now at the paths that were looked at. */
  private seen = new Map<GitPath, { was: Kind | undefined; now: Kind | undefined }>();
  private isStarted = false;
  private isClosed = false;

  constructor(
    private readonly root: string,
    /** Files and folders of these names don't exist here. */
    private readonly skips: (name: string) => boolean,
    /** Something happened at a path, or, without one, anywhere. */
    private readonly onEvent: (path: GitPath | null) => void,
  ) {}

  /** Whether the top folder was there at the last look. */
  get isThere(): boolean {
    return this.folders.has("");
  }

  /** Learns what is there, which is no change. */
  async start(): Promise<void> {
    await this.enter("");
    this.isStarted = true;
  }

  close(): void {
    this.isClosed = true;
    for (const { watcher } of this.folders.values()) watcher?.close();
    this.folders.clear();
  }

  /** What the looks since the last call found. */
  takeChanges(): TreeChange[] {
    const changes: TreeChange[] = [];
    for (const [path, { was, now }] of this.seen) {
      const change = changeOf(was, now);
      if (change) changes.push({ change, path });
    }
    this.seen = new Map();
    return changes;
  }

  /** Nobody tells when the top folder is replaced, as when a project is cloned anew. */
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
    // Outer folders first: one that is gone, or new, settles what lies in it.
    const folders = [...names].sort(([a], [b]) => a.length - b.length);
    for (const [folder, touched] of folders) await this.lookInto(folder, touched);
  }

  /** For when events were lost: finds all that came and went. */
  async lookEverywhere(): Promise<void> {
    const folders = [...this.folders];
    const paths = await mapSideBySide(folders, FILES_AT_ONCE, async ([folder, { entries }]) => {
      const now = new Map((await this.read(folder)).map((entry) => [entry.name, kindOf(entry)]));
      const names = new Set([...entries.keys(), ...now.keys()]);
      const mayDiffer = (name: string) => now.get(name) !== "file" || entries.get(name) !== "file";
      return [...names].filter(mayDiffer).map((name) => joined(folder, name));
    });
    await this.lookAt(paths.flat());
  }

  private async lookInto(folder: GitPath, names: readonly string[]): Promise<void> {
    const entries = this.folders.get(folder)?.entries;
    if (!entries) return;
    const found = await mapSideBySide(names, FILES_AT_ONCE, (name) => this.statsOf(joined(folder, name)));
    for (const [at, name] of names.entries()) {
      const path = joined(folder, name);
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

  /** Watches a folder and all below it, and notes what is in them. A few at a time: other work wants its turn. */
  private async enter(path: GitPath): Promise<void> {
    for (let level = [path]; level.length > 0; ) {
      const below = await mapSideBySide(level, FILES_AT_ONCE, (each) => this.enterOne(each));
      level = below.flat();
    }
  }

  /** Gives the folders in it. */
  private async enterOne(path: GitPath): Promise<GitPath[]> {
    // In this order: whatever changes in between is noticed by the folder above or by the new watch.
    const stats = await this.statsOf(path);
    if (!stats?.isDirectory() || this.isClosed) return [];
    const isCovered = !WATCHES_EACH_FOLDER && path !== "";
    const watcher = isCovered ? null : this.watch(path);
    // One that may not be read counts as another as soon as it may.
    const identity = watcher || isCovered ? identityOf(stats) : "";
    const entries = new Map<string, Kind>();
    this.folders.set(path, { identity, watcher, entries });

    const below: GitPath[] = [];
    for (const entry of await this.read(path)) {
      const kind = kindOf(entry);
      entries.set(entry.name, kind);
      this.note(joined(path, entry.name), undefined, kind);
      if (kind === "folder") below.push(joined(path, entry.name));
    }
    return below;
  }

  /** Forgets a folder that is gone, with all that was in it. */
  private leave(path: GitPath): void {
    const folder = this.folders.get(path);
    folder?.watcher?.close();
    this.folders.delete(path);
    for (const [name, kind] of folder?.entries ?? []) {
      if (kind === "folder") this.leave(joined(path, name));
      this.note(joined(path, name), kind, undefined);
    }
  }

  private note(path: GitPath, was: Kind | undefined, now: Kind | undefined): void {
    if (!this.isStarted) return;
    const earlier = this.seen.get(path);
    if (earlier) earlier.now = now;
    else this.seen.set(path, { was, now });
  }

  /** Null for a folder that is gone or may not be read; fails when the system has no more watches. */
  private watch(path: GitPath): FSWatcher | null {
    try {
      const options = { encoding: "latin1", persistent: false, recursive: !WATCHES_EACH_FOLDER } as const;
      const watcher = watch(onDisk(this.root, path), options, (_, name) => {
        const below = name && (sep === "/" ? name : name.replaceAll(sep, "/"));
        if (!below?.split("/").some(this.skips)) this.onEvent(below && joined(path, below));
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

/** Null where nothing is left to tell: a folder that was replaced is told by what is in it. */
function changeOf(was: Kind | undefined, now: Kind | undefined): FocusFileChange | null {
  if (now === "file") return was === "file" ? "change" : "add";
  if (now === "folder") return was === "folder" ? null : "addDir";
  if (was === "file") return "unlink";
  return was === "folder" ? "unlinkDir" : null;
}

/** The number alone is given again to the next new folder. */
function identityOf({ ino, birthtimeNs }: BigIntStats): string {
  return `${ino}:${birthtimeNs}`;
}
