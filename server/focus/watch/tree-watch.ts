import { type FSWatcher, watch } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import type { FocusFileChange } from "../../../common/focus/live-events.js";
import { errorCode } from "../../lib/file-error.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";

/** What is known of a file or folder. */
interface Entry {
  /** Tells a folder from another one that took its name; null for a file. */
  id: string | null;
  children: Map<string, Entry>;
  watcher?: FSWatcher;
}

export interface TreeWatchOptions {
  /** Whether what has this name is passed over, with all that lies in it. */
  skip(name: string): boolean;
  /** The path is relative and has "/" between its parts. */
  report(change: FocusFileChange, path: string): void;
  /** The system gives no more watches; the code says why. Nothing is reported any more. */
  fail(code: string): void;
}

/** These systems watch everything below a folder by themselves. */
const isRecursive = process.platform === "darwin" || process.platform === "win32";
const NO_WATCHES = ["ENOSPC", "EMFILE"];

/**
 * Reports what changes below a folder. Each folder has a watch of its own, set before the folder is read, so that
 * nothing is missed in between. Links are not followed.
 */
export class TreeWatch {
  private readonly top: Entry = { id: "", children: new Map() };
  /** Paths about which the system has said something. */
  private dirty = new Set<string>();
  private settling: Promise<void> | null = null;
  private isClosed = false;

  constructor(
    private readonly root: string,
    private readonly options: TreeWatchOptions,
  ) {}

  /** Resolves when everything that is there now is being watched. */
  start(): Promise<void> {
    return this.open(this.top, "", false);
  }

  close(): void {
    this.isClosed = true;
    this.letGo(this.top);
  }

  private async open(entry: Entry, path: string, isNew: boolean): Promise<void> {
    if (this.isClosed || !this.watch(entry, path)) return;
    const found = await readdir(join(this.root, path), { withFileTypes: true }).catch(() => []);
    const names = found.filter(({ name }) => !this.options.skip(name));
    const folders = names.filter((one) => one.isDirectory()).map(({ name }) => joined(path, name));
    for (const one of names) {
      if (one.isDirectory() || entry.children.has(one.name)) continue;
      entry.children.set(one.name, { id: null, children: new Map() });
      if (isNew) this.options.report("add", joined(path, one.name));
    }
    const looks = await mapSideBySide(folders, FILES_AT_ONCE, async (folder) => ({
      folder,
      id: await this.look(folder),
    }));
    await Promise.all(looks.map(({ folder, id }) => this.take(folder, id, isNew)));
  }

  private watch(entry: Entry, path: string): boolean {
    if (isRecursive && path !== "") return true;
    try {
      const watcher = watch(join(this.root, path), { persistent: false, recursive: isRecursive });
      watcher.on("change", (_, name) => this.note(name === null ? path : joined(path, String(name))));
      watcher.on("error", (error) => this.takeError(error));
      entry.watcher = watcher;
      return true;
    } catch (error) {
      this.takeError(error);
      // A folder that is gone already, or may not be read.
      return !this.isClosed;
    }
  }

  private takeError(error: unknown): void {
    const code = errorCode(error) ?? "";
    if (this.isClosed || !NO_WATCHES.includes(code)) return;
    this.close();
    this.options.fail(code);
  }

  private note(path: string): void {
    if (this.isClosed || path === "") return;
    const name = path.replaceAll("\\", process.platform === "win32" ? "/" : "\\");
    if (name.split("/").some((part) => this.options.skip(part))) return;
    this.dirty.add(name);
    this.settling ??= this.settle().finally(() => {
      this.settling = null;
    });
  }

  /** One after another, since a folder and what lies in it are often reported together. */
  private async settle(): Promise<void> {
    while (this.dirty.size > 0 && !this.isClosed) {
      const paths = [...this.dirty];
      this.dirty = new Set();
      const ids = await mapSideBySide(paths, FILES_AT_ONCE, (path) => this.look(path));
      for (const [at, path] of paths.entries()) await this.take(path, ids[at] ?? null, true);
    }
  }

  /** The folder's identity, "file" for anything else, null where nothing is. */
  private async look(path: string): Promise<string | null> {
    const stats = await lstat(join(this.root, path), { bigint: true }).catch(() => null);
    if (!stats) return null;
    // The number alone is given to the next folder as soon as the old one is gone.
    return stats.isDirectory() ? `${stats.dev}:${stats.ino}:${stats.birthtimeNs}` : "file";
  }

  private async take(path: string, seen: string | null, isNew: boolean): Promise<void> {
    const parent = this.find(path.slice(0, Math.max(0, path.lastIndexOf("/"))));
    // Its folder is gone, or not known yet; it comes and goes with that.
    if (!parent || this.isClosed) return;
    const name = path.slice(path.lastIndexOf("/") + 1);
    const known = parent.children.get(name);
    const id = seen === "file" ? null : seen;
    if (known && seen !== null && known.id === id) {
      if (id === null) this.options.report("change", path);
      return;
    }
    const isReplaced = known !== undefined && known.id === null && seen === "file";
    if (known && !isReplaced) {
      parent.children.delete(name);
      this.drop(known, path);
    }
    if (seen === null) return;
    const entry: Entry = { id, children: new Map() };
    parent.children.set(name, entry);
    if (isNew) this.options.report(id === null ? "add" : "addDir", path);
    if (id !== null) await this.open(entry, path, isNew);
  }

  private find(path: string): Entry | undefined {
    let entry: Entry | undefined = this.top;
    if (path !== "") for (const part of path.split("/")) entry = entry?.children.get(part);
    return entry;
  }

  private drop(entry: Entry, path: string): void {
    for (const [name, child] of entry.children) this.drop(child, joined(path, name));
    entry.watcher?.close();
    this.options.report(entry.id === null ? "unlink" : "unlinkDir", path);
  }

  private letGo(entry: Entry): void {
    entry.watcher?.close();
    for (const child of entry.children.values()) this.letGo(child);
  }
}

function joined(folder: string, name: string): string {
  return folder === "" ? name : `${folder}/${name}`;
}
