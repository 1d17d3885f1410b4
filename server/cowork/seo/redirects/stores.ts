/*
 * Keeps two JSON files for each project: the user's decisions about redirects, and the redirect
 * files last opened. Each store holds only a path derived from the project's slug, so it is cheap
 * to create one for a single request. Reads go through `readStateFile`. Changes go through
 * `updateJsonFile`, which gets a function that returns the new content.
 */
import { readStateFile, updateJsonFile } from "../../../store/json-file.js";
import { getProjectSeoDecisionsPath, getProjectSeoMapPath } from "../../../store/paths.js";
import { type RedirectDecision, upsertDecision } from "./decisions.js";
import type { MapFile } from "./rule.js";

/** The user's decisions for one project. */
export class RedirectDecisionStore {
  private readonly path: string;

  constructor(slug: string) {
    this.path = getProjectSeoDecisionsPath(slug);
  }

  async list(): Promise<RedirectDecision[]> {
    return (await readStateFile<RedirectDecision[]>(this.path)).value ?? [];
  }

  set(decision: RedirectDecision): Promise<RedirectDecision[]> {
    return this.change((decisions) => upsertDecision(decisions, decision));
  }

  /**
   * An id without a decision leaves the list as it was and isn't an error.
   */
  clear(findingId: string): Promise<RedirectDecision[]> {
    return this.change((decisions) => decisions.filter((decision) => decision.findingId !== findingId));
  }

  private async change(
    next: (decisions: RedirectDecision[]) => RedirectDecision[],
  ): Promise<RedirectDecision[]> {
    // The new list is computed from the stored one inside the callback, not from an earlier
    // `list()`, so a decision saved in between isn't overwritten with old data.
    const { value } = await updateJsonFile<RedirectDecision[]>(this.path, (stored) => next(stored ?? []));
    return value ?? [];
  }
}

export interface StoredMap {
  files: MapFile[];
  siteUrl: string;
  savedAt: string;
}

/** Counts characters, although its name says bytes. */
export const MAX_STORED_BYTES = 20 * 1024 * 1024;

/**
 * Adds up the texts only. The names of the files don't count towards the limit.
 */
export function storedSize(files: readonly MapFile[]): number {
  return files.reduce((sum, { text }) => sum + text.length, 0);
}

/** The redirect files that the user last opened for a project. */
export class RedirectMapStore {
  private readonly path: string;

  constructor(slug: string) {
    this.path = getProjectSeoMapPath(slug);
  }

  async load(): Promise<StoredMap | null> {
    const { value } = await readStateFile<StoredMap>(this.path);
    // A forgotten map is stored as an empty list of files, so it has to read as no map.
    return value && Array.isArray(value.files) && value.files.length > 0 ? value : null;
  }

  /** Stores the files for the next visit. Returns false if there are none, or if they are too large. */
  async save(files: readonly MapFile[], siteUrl: string): Promise<boolean> {
    // The limit applies to all files together, and a map of exactly that size is still stored. A
    // refused save leaves the earlier map in place.
    if (files.length === 0 || storedSize(files) > MAX_STORED_BYTES) return false;
    // Copy only these two fields, so that other properties of the objects don't end up in the
    // stored file.
    await this.write(
      files.map(({ name, text }) => ({ name, text })),
      siteUrl,
    );
    return true;
  }

  async forget(): Promise<void> {
    // Overwrites the map instead of deleting its file. `load` then returns null.
    await this.write([], "");
  }

  private async write(files: MapFile[], siteUrl: string): Promise<void> {
    await updateJsonFile<StoredMap>(this.path, () => ({ files, siteUrl, savedAt: new Date().toISOString() }));
  }
}
