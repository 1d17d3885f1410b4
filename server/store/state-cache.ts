import { signatureOf } from "../lib/atomic-write.js";
import { type FileState, readStateFile } from "./json-file.js";

/**
 * The last known content of a state file, so that a poll which finds the file unchanged parses nothing. What it
 * hands out is shared by all callers, and therefore frozen.
 */
export class StateCache<T extends object> {
  private readonly path: () => string;
  private readonly complete: (value: T) => T;
  private kept: FileState<T> = { value: null, signature: null };

  /** `complete` fills in what older files lack. */
  constructor(path: () => string, complete: (value: T) => T = (value) => value) {
    this.path = path;
    this.complete = complete;
  }

  /** Null when there is no file, whatever was there before. */
  async read(): Promise<T | null> {
    const path = this.path();
    const signature = await signatureOf(path).catch(() => null);
    if (signature === null || signature !== this.kept.signature) this.keep(await readStateFile<T>(path));
    return this.kept.value;
  }

  /** Takes over what a change has just written or found. */
  keep({ value, signature }: FileState<T>): void {
    this.kept = { value: value && freeze(this.complete(value)), signature };
  }
}

/** What the file will hold of a value, sharing nothing with it: what callers bring stays theirs to change. */
export function asStored<T>(value: T): T {
  return JSON.parse(JSON.stringify(value));
}

function freeze<T>(value: T): T {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    for (const member of Object.values(value)) freeze(member);
  }
  return value;
}
