import { randomUUID } from "node:crypto";
import type { Patch } from "../../../common/records/cowork.js";
import { UnreadableFileError, updateJsonFile } from "../json-file.js";
import { asStored, frozen, StateCache } from "../state-cache.js";

interface Identity {
  id: string;
  createdAt: string;
  updatedAt: string;
}

export const newRecordId = () => randomUUID().slice(0, 8);

/** A list of records in one file, the newest at the end. Callers share the returned records, so these are frozen. */
export class RecordList<Item extends Identity> {
  private readonly path: string;
  private readonly kind: string;
  private readonly cache: StateCache<Item[]>;

  /** `kind` is the name of the records in the error for a missing one. */
  constructor(path: string, kind: string) {
    this.path = path;
    this.kind = kind;
    this.cache = new StateCache<Item[]>(
      () => path,
      (items) => this.checked(items),
    );
  }

  async readAll(): Promise<readonly Readonly<Item>[]> {
    return frozen((await this.cache.read()) ?? []);
  }

  async get(id: string): Promise<Readonly<Item> | null> {
    return (await this.readAll()).find((item) => item.id === id) ?? null;
  }

  /** If two records have the same time, the one that was added later comes first. */
  async newestFirst(): Promise<Readonly<Item>[]> {
    const items = [...(await this.readAll())].reverse();
    return items.sort((a, b) => (a.createdAt === b.createdAt ? 0 : a.createdAt < b.createdAt ? 1 : -1));
  }

  async append(make: (identity: Identity) => Item): Promise<Readonly<Item>> {
    const now = new Date().toISOString();
    const item = asStored(make({ id: newRecordId(), createdAt: now, updatedAt: now }));
    await this.change((items) => [...items, item]);
    return frozen(item);
  }

  /** With `isQuiet`, the record keeps the time of its last change. */
  async update(id: string, patch: PatchOf<Item>, { isQuiet = false } = {}): Promise<Readonly<Item>> {
    const items = await this.change((stored) => {
      const item = this.existing(stored, id);
      const { createdAt } = item;
      const updatedAt = isQuiet ? item.updatedAt : new Date().toISOString();
      const changes = typeof patch === "function" ? patch(item) : patch;
      const next = asStored({ ...item, ...changes, id, createdAt, updatedAt });
      return stored.map((other) => (other === item ? next : other));
    });
    return frozen(this.existing(items, id));
  }

  /** Changes many records in one write. `plan` gets the stored records and may run more than once. */
  async updateAll(
    plan: (items: readonly Readonly<Item>[]) => readonly { id: string; patch: Patch<Item> }[],
  ): Promise<number> {
    let changed = 0;
    await this.change((stored) => {
      const patches = new Map(plan(stored).map(({ id, patch }) => [id, patch]));
      changed = patches.size;
      if (changed === 0) return stored;
      const updatedAt = new Date().toISOString();
      return stored.map((item) =>
        patches.has(item.id) ? asStored({ ...item, ...patches.get(item.id), updatedAt }) : item,
      );
    });
    return changed;
  }

  async remove(id: string): Promise<void> {
    await this.change((items) => {
      const item = this.existing(items, id);
      return items.filter((other) => other !== item);
    });
  }

  private async change(change: (items: Item[]) => Item[]): Promise<Item[]> {
    const state = await updateJsonFile<Item[]>(this.path, (items) => change(this.checked(items ?? [])));
    this.cache.keep(state);
    return state.value ?? [];
  }

  private existing(items: readonly Item[], id: string): Item {
    const item = items.find((other) => other.id === id);
    if (!item) throw new Error(`${this.kind} not found: ${id}`);
    return item;
  }

  private checked(items: Item[]): Item[] {
    if (!Array.isArray(items)) throw new UnreadableFileError(this.path);
    return items;
  }
}

/** A patch can be a function of the stored record, so that it can extend what another change has just written. */
export type PatchOf<Item> = Patch<Item> | ((stored: Readonly<Item>) => Patch<Item>);
