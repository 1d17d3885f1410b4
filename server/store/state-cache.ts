import { signatureOf } from "../lib/atomic-write.js";
import { type FileState, readStateFile } from "./json-file.js";

/**
 * The last known content of a state file, so that a poll which finds the file unchanged parses nothing. Its owner
 * hands out parts of it as `frozen`, since all callers share them.
 */
export class StateCache<T extends object> {
  private readonly path: () => string;
  private readonly complete: (value: T) => T;
  private kept: FileState<T> = { value: null, signature: null };

  /** `complete` fills in what older files lack, or refuses what is none. */
  constructor(path: () => string, complete: (value: T) => T) {
    this.path = path;
    this.complete = complete;
  }

  /** Null when there is no file, whatever was there before. */
  async read(): Promise<T | null> {
    const path = this.path();
    const { signature, value } = this.kept;
    if (signature !== null && signature === (await signatureOf(path).catch(() => null))) return value;
    const found = await readStateFile<T>(path);
    this.kept = { ...found, value: found.value && this.complete(found.value) };
    return this.kept.value;
  }

  /** For a change, which then needs to read the file only when somebody else has written it. */
  get known(): FileState<T> {
    return this.kept;
  }

  /** Takes over what a change has just written or found. */
  keep(state: FileState<T>): void {
    this.kept = state;
  }
}

/** What the file will hold of a value, sharing nothing with it: what callers bring stays theirs to change. */
export function asStored<T>(value: T): T {
  return JSON.parse(JSON.stringify(value));
}

/** Only what is handed out is worth the time: a hook command asks for one record of many. */
export function frozen<T>(value: T): T {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    for (const member of Object.values(value)) frozen(member);
  }
  return value;
}
