import { isAscii } from "node:buffer";
import { mkdir, open, readdir, readFile, realpath, rm } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import {
  ensureMode,
  type FileSignature,
  replaceFile,
  signatureOf,
  signatureOfHandle,
} from "../lib/atomic-write.js";
import { isMissing } from "../lib/file-error.js";
import { type LockTimes, STATE_FILE_LOCK, withFileLock } from "../lib/file-lock.js";
import { KeyedQueue } from "../lib/keyed-queue.js";
import { getDataDir } from "./paths.js";

/** Thrown if a file exists but can't be read or parsed. Never overwrite such a file, and never treat it as empty. */
export class UnreadableFileError extends Error {
  override name = "UnreadableFileError";
  readonly path: string;

  constructor(path: string) {
    super(`${path} exists but could not be read; refusing to overwrite it.`);
    this.path = path;
  }
}

/** What a state file contained at one moment. `value` is null if there is no file. */
export interface FileState<T> {
  value: T | null;
  signature: FileSignature | null;
}

interface WriteOptions {
  /** Whether to wait until the data is on the disk. Pass false for caches, which may be lost in a power cut. */
  flush?: boolean;
}

export interface UpdateOptions<T = unknown> {
  lock?: LockTimes;
  /** The file as the caller last saw it. It is only read again if it has changed since. */
  known?: FileState<T>;
  /**
   * Whether to create a missing folder. Pass false if the folder may be missing because its owner was removed. The
   * change then fails with ENOENT.
   */
  createFolder?: boolean;
}

/** A change returns this if there is nothing to change. */
export const UNCHANGED: unique symbol = Symbol("unchanged");

const queue = new KeyedQueue();

/** Reads data that can be fetched or created again. Null if the file is missing or can't be read or parsed. */
export async function readJsonFile<T>(path: string): Promise<T | null> {
  try {
    return JSON.parse(await readFile(path, "utf8"));
  } catch {
    return null;
  }
}

/** Reads a state file. Only a missing file counts as empty. Throws an `UnreadableFileError` if anything else fails. */
export async function readStateFile<T extends object>(path: string): Promise<FileState<T>> {
  let text: string;
  let signature: FileSignature;
  try {
    const file = await open(path, "r");
    try {
      signature = await signatureOfHandle(file);
      text = decode(await file.readFile());
    } finally {
      await file.close();
    }
  } catch (error) {
    if (isMissing(error)) return { value: null, signature: null };
    throw new UnreadableFileError(path);
  }
  return { value: parseState<T>(text, path), signature };
}

/** Only decodes UTF-8 if necessary, because that takes longer than parsing. Most state is plain ASCII. */
function decode(bytes: Buffer): string {
  return isAscii(bytes) ? bytes.toString("latin1") : bytes.toString("utf8");
}

function parseState<T extends object>(text: string, path: string): T {
  let value: T | null;
  try {
    value = JSON.parse(text);
  } catch {
    throw new UnreadableFileError(path);
  }
  if (typeof value !== "object" || value === null) throw new UnreadableFileError(path);
  return value;
}

/** Writes a file whose new content doesn't depend on the old one. Otherwise use `updateJsonFile`. */
export async function writeJsonFile(path: string, value: unknown, options: WriteOptions = {}): Promise<void> {
  await changeFile(path, options, async () => ({ write: value }));
}

/**
 * Changes a state file while no other process can. Use this if the new content depends on the old one. `change` may run
 * again if the lock was lost in the meantime, so it must have no side effects.
 */
export function updateJsonFile<T extends object>(
  path: string,
  change: (current: T | null) => T | typeof UNCHANGED | Promise<T | typeof UNCHANGED>,
  options: UpdateOptions<T> = {},
): Promise<FileState<T>> {
  return changeFile<T>(path, options, async (target) => {
    const current = (await unchanged(target, options.known)) ?? (await readStateFile<T>(target));
    const next = await change(current.value);
    return next === UNCHANGED ? { keep: current } : { write: next };
  });
}

/** Deletes a state file while no other process can change it. */
export function removeStateFile(path: string): Promise<void> {
  const wanted = resolve(path);
  return queue.run(wanted, async () => {
    const target = await realpath(wanted).catch(() => null);
    if (target === null) return;
    const remove = async (held: { isOurs(): Promise<boolean> }) => {
      if (!(await held.isOurs())) return false;
      await rm(target, { force: true });
      return true;
    };
    while (!(await withFileLock(target, STATE_FILE_LOCK, remove)));
  });
}

async function unchanged<T>(path: string, known: FileState<T> | undefined): Promise<FileState<T> | null> {
  if (!known?.signature) return null;
  const signature = await signatureOf(path).catch(() => null);
  return signature === known.signature ? known : null;
}

type Outcome<T> = { keep: FileState<T> } | { write: T };

function changeFile<T>(
  path: string,
  { lock = STATE_FILE_LOCK, createFolder = true, flush }: UpdateOptions & WriteOptions,
  produce: (target: string) => Promise<Outcome<T>>,
): Promise<FileState<T>> {
  const wanted = resolve(path);
  return queue.run(wanted, async () => {
    if (createFolder) await ensureDir(dirname(wanted));
    // Follow links, so that a link stays a link and all names of a file share one lock.
    const target = await realpath(wanted).catch(() => wanted);
    for (;;) {
      const state = await withFileLock(target, lock, async (held) => {
        const outcome = await produce(target);
        if ("keep" in outcome) return outcome.keep;
        const signature = await replaceFile(target, serialise(outcome.write), {
          flush,
          mayRename: held.isOurs,
        });
        return signature && { value: outcome.write, signature };
      });
      if (state) return state;
    }
  });
}

function serialise(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

export async function ensureDir(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
}

/** Makes the data directory and the files directly in it private, whichever program created them. */
export async function tightenDataDir(): Promise<void> {
  const folder = getDataDir();
  try {
    await ensureMode(folder, 0o700);
    const entries = await readdir(folder, { withFileTypes: true });
    const files = entries.filter((entry) => entry.isFile());
    await Promise.all(files.map((file) => ensureMode(join(folder, file.name), 0o600).catch(() => undefined)));
  } catch {
    // The directory doesn't exist yet, or we may not change it.
  }
}
