import { mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { ownEntries } from "../../../common/json.js";
import { readBrainBase } from "../../agents/memory/synced-workspace.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { digestOf } from "../../lib/digest.js";
import { readJsonFile } from "../../store/json-file.js";
import { getBrainBaseDir, getSharedBrainBaseDir } from "../../store/paths.js";
import { isTextOf, type Mark, readMark, writeMark } from "./mark.js";

/**
 * How long to wait before saving marks. A first sync sets hundreds of them in quick succession, and all are then saved
 * together.
 */
const SAVE_AFTER_MS = 25;

type Marks = Map<string, string>;

/**
 * The base of each file: the text that a workspace and the cloud last had in common. Ignores failed writes, because
 * they only cost the next sync a download.
 */
export class BaseCache {
  private readonly folders = new Map<string, Promise<unknown>>();
  private readonly settling: Promise<unknown>[] = [];
  private isChanged = false;
  private soon: NodeJS.Timeout | undefined;
  private saving = Promise.resolve();
  private nextSave: Promise<void> | null = null;

  private constructor(
    private readonly folder: string,
    private readonly marks: Marks,
    /**
     * Reads a file's base. Null in a new workspace, because it has no bases yet, and looking for hundreds of them would
     * take time.
     */
    private readonly readBase: ((key: string) => Promise<Buffer | null>) | null,
    private readonly neighbour: Neighbour | null,
  ) {}

  static async open(slug: string, workspace: string): Promise<BaseCache> {
    const folder = getBrainBaseDir(slug, workspace);
    const project = getSharedBrainBaseDir(slug);
    const names = await readdir(project).catch(() => []);
    const isNew = names.every(
      (name) => name !== basename(folder) && /^(?:ws-|\.harness|\.cloud$)/.test(name),
    );
    const readBase = isNew ? null : (key: string) => readBrainBase(slug, workspace, key);
    const neighbour = isNew ? await findNeighbour(names.map((name) => join(project, name))) : null;
    return new BaseCache(folder, await readMarks(folder), readBase, neighbour);
  }

  async baseOf(key: string): Promise<Buffer | null> {
    return this.readBase?.(key) ?? null;
  }

  markOf(key: string): Mark | null {
    return markIn(this.marks, key);
  }

  /** Returns the cloud's text with this etag if this machine already has it, and null otherwise. */
  async textOf(key: string, etag: string, base: Buffer | null): Promise<Buffer | null> {
    if (isTextOf(this.markOf(key), etag)) return base;
    const { folder, marks } = this.neighbour ?? {};
    if (!folder || !marks || !isTextOf(markIn(marks, key), etag)) return null;
    return readFile(join(folder, key)).catch(() => null);
  }

  /**
   * Records how the last sync left a file, or forgets it if `mark` is null. Returns whether that changed anything.
   * Without a mark, the next sync asks the cloud again.
   */
  mark(key: string, mark: Mark | null): boolean {
    const line = mark && writeMark(mark);
    if (line === (this.marks.get(key) ?? null)) return false;
    if (line === null) this.marks.delete(key);
    else this.marks.set(key, line);
    this.isChanged = true;
    this.soon ??= setTimeout(() => void this.saved(), SAVE_AFTER_MS);
    return true;
  }

  /**
   * Stores the text that the workspace and the cloud now both have, as the file's new base. Callers needn't wait for
   * that, because `finish` does.
   */
  settle(key: string, before: Buffer | null, text: string, mark: Mark | null): void {
    this.settling.push(this.keep(key, before, text, mark));
  }

  /** Makes `finish` wait for work that may still call `settle`. */
  after(work: Promise<unknown>): void {
    this.settling.push(work);
  }

  async finish(): Promise<void> {
    // The loop also reaches work that is added in the meantime.
    for (const work of this.settling) await work;
    await this.saved();
  }

  /**
   * Removes the old mark before it writes a new text, and sets the new mark afterwards. Otherwise a crash could leave a
   * mark next to the wrong text.
   */
  private async keep(key: string, before: Buffer | null, text: string, mark: Mark | null): Promise<void> {
    if (!before?.equals(Buffer.from(text))) {
      if (before && this.markOf(key)?.state !== "sending" && this.mark(key, null)) await this.saved();
      const path = join(this.folder, key);
      try {
        await this.makeFolder(dirname(path));
        await writeFile(path, text);
      } catch {
        this.mark(key, null);
        return;
      }
    }
    this.mark(key, mark);
  }

  /**
   * Notes texts before they are sent. If the process ends before the cloud answers, the next sync would otherwise think
   * that a teammate had sent them.
   */
  async announce(texts: readonly { key: string; text: string | Buffer }[]): Promise<void> {
    const areNew = texts.map(({ key, text }) =>
      this.mark(key, { state: "sending", localHash: digestOf(text) }),
    );
    if (areNew.includes(true)) await this.saved();
  }

  /** Resolves when all marks are on the disk. If it is called many times at once, it only writes the last state. */
  private saved(): Promise<void> {
    clearTimeout(this.soon);
    this.soon = undefined;
    if (!this.isChanged) return this.saving;
    this.nextSave ??= this.saving.then(() => {
      this.nextSave = null;
      this.isChanged = false;
      this.saving = this.write();
      return this.saving;
    });
    return this.nextSave;
  }

  private async write(): Promise<void> {
    const text = `${JSON.stringify(Object.fromEntries(this.marks), null, 2)}\n`;
    await this.makeFolder(this.folder)
      .then(() => replaceFile(listIn(this.folder), text))
      .catch(() => undefined);
  }

  private makeFolder(folder: string): Promise<unknown> {
    const made = this.folders.get(folder) ?? mkdir(folder, { recursive: true });
    this.folders.set(folder, made);
    return made;
  }
}

/**
 * The project's workspace that was synced last. A new workspace usually has the same files, so their texts needn't be
 * downloaded again.
 */
interface Neighbour {
  folder: string;
  marks: Marks;
}

async function findNeighbour(folders: readonly string[]): Promise<Neighbour | null> {
  const found = await Promise.all(
    folders.map(async (folder) => {
      const list = await stat(listIn(folder)).catch(() => null);
      return list ? [{ folder, syncedAt: list.mtimeMs }] : [];
    }),
  );
  const [newest] = found.flat().sort((a, b) => b.syncedAt - a.syncedAt);
  return newest ? { folder: newest.folder, marks: await readMarks(newest.folder) } : null;
}

const listIn = (folder: string) => join(folder, ".etags.json");

async function readMarks(folder: string): Promise<Marks> {
  const lines = ownEntries(await readJsonFile(listIn(folder)));
  return new Map(lines.filter((line): line is [string, string] => typeof line[1] === "string"));
}

function markIn(marks: Marks, key: string): Mark | null {
  const line = marks.get(key);
  return line === undefined ? null : readMark(line);
}
