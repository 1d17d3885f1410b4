import { signatureOf } from "../lib/atomic-write.js";
import { type FileState, readStateFile } from "./json-file.js";

/**
 * Keeps the last content of a state file, so that a poll doesn't parse an unchanged file again. All callers share this
 * content, so the owner must return parts of it as `frozen`.
 */
export class StateCache<T extends object> {
  private readonly path: () => string;
  private readonly complete: (value: T) => T;
  private kept: FileState<T> = { value: null, signature: null };

  /** `complete` adds what older files lack, and throws if the content is invalid. */
  constructor(path: () => string, complete: (value: T) => T) {
    this.path = path;
    this.complete = complete;
  }

  /** Returns the file's content. Null if there is no file, even if there was one before. */
  async read(): Promise<T | null> {
    const path = this.path();
    const { signature, value } = this.kept;
    if (signature !== null && signature === (await signatureOf(path).catch(() => null))) return value;
    const found = await readStateFile<T>(path);
    this.kept = { ...found, value: found.value && this.complete(found.value) };
    return this.kept.value;
  }

  /** Pass this to a change, so that it only reads the file if another process has written it. */
  get known(): FileState<T> {
    return this.kept;
  }

  /** Stores what a change has just written or found. */
  keep(state: FileState<T>): void {
    this.kept = state;
  }
}

/** Returns a copy of the value as the file will contain it. Callers can go on changing their own object. */
export function asStored<T>(value: T): T {
  return JSON.parse(JSON.stringify(value));
}

/**
 * Freezes a value and everything in it. Only freeze what you return and not the whole file, because a hook command
 * needs just one of many records.
 */
export function frozen<T>(value: T): T {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    for (const member of Object.values(value)) frozen(member);
  }
  return value;
}
