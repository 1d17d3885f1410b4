import { isUtf8 } from "node:buffer";
import { lstat, mkdir, rm } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { type Entry, getFileNameLowLevel, openPromise, type ZipFile } from "yauzl";
import { resolvesInside } from "../../agents/git/inside.js";
import { writeWorkspaceFile } from "../../agents/session/workspace-files.js";
import { errorMessage, logWarning } from "../../lib/log.js";

export interface ArchiveLimits {
  /** The total size of the unpacked files. */
  maxBytes: number;
  /** The number of files and folders. */
  maxEntries: number;
}

const LIMITS: ArchiveLimits = { maxBytes: 200 * 1024 * 1024, maxEntries: 2000 };

export type Extraction = { ok: true; files: number } | { ok: false; reason: string };

/**
 * Settings and instructions that git or agents follow in any folder. They are never unpacked, because a stranger may
 * have written them.
 */
const INSTRUCTION_FILES =
  /(?:^|\/)(?:\.git|\.claude|\.cursor|\.cursorrules|\.mcp\.json|claude(?:\.local)?\.md|agents\.md)(?:\/|$)/i;

/** A problem with the archive itself. The message is for the user who provided it. */
class Refusal extends Error {}

interface NamedEntry {
  name: string;
  entry: Entry;
}

/** Unpacks a ZIP archive from a stranger. If it fails, it removes the files that it has written. */
export async function extractArchiveSafely(
  archive: string,
  target: string,
  limits: ArchiveLimits = LIMITS,
): Promise<Extraction> {
  const written: string[] = [];
  let zip: ZipFile | undefined;
  let isNew = false;
  try {
    // Read the names as they are stored. Otherwise the library changes some of them, and rejects others with its own
    // error messages.
    zip = await openPromise(archive, { decodeStrings: false, autoClose: false }).catch(refuseUnreadable);
    const entries = await listEntries(zip, limits).catch(refuseUnreadable);
    isNew = (await lstat(target).catch(() => null)) === null;
    await mkdir(target, { recursive: true });
    await unpack(zip, entries, { target, limits, written });
    return { ok: true, files: written.length };
  } catch (error) {
    for (const path of isNew ? [target] : written) {
      await rm(path, { recursive: true, force: true }).catch((failed: unknown) => {
        logWarning("unzip", `could not remove partial extraction: ${errorMessage(failed)}`);
      });
    }
    const reason = errorMessage(error);
    return { ok: false, reason: error instanceof Refusal ? reason : `unpacking failed (${reason})` };
  } finally {
    zip?.close();
  }
}

function refuseUnreadable(error: unknown): never {
  if (error instanceof Refusal) throw error;
  throw new Refusal(`the archive could not be read (${errorMessage(error)})`);
}

async function listEntries(zip: ZipFile, { maxEntries }: ArchiveLimits): Promise<NamedEntry[]> {
  const entries: NamedEntry[] = [];
  for await (const entry of zip.eachEntry()) {
    if (entry.isEncrypted()) throw new Refusal("the ZIP has a password");
    entries.push({ name: safeName(entry), entry });
    if (entries.length > maxEntries)
      throw new Refusal(`too many files (${zip.entryCount}, limit ${maxEntries})`);
  }
  return entries;
}

const IS_UTF8 = 0x800;
/** No operating system accepts a longer path, and normalizing a very long name would block the server. */
const MAX_NAME_BYTES = 4_096;

function safeName({ generalPurposeBitFlag, fileNameRaw, extraFields }: Entry): string {
  if (fileNameRaw.length > MAX_NAME_BYTES) throw new Refusal("the name of a file is too long");
  // Read a name as UTF-8 if it is valid UTF-8, because a Mac doesn't mark its names as such. Also join letters such as
  // "ü", which a Mac writes as two characters, because links in pages wouldn't find the file otherwise.
  const flags = isUtf8(fileNameRaw) ? generalPurposeBitFlag | IS_UTF8 : generalPurposeBitFlag;
  const stored = getFileNameLowLevel(flags, fileNameRaw, extraFields, true).normalize("NFC");
  // Old programs for Windows separate the parts of a path with backslashes.
  const name = stored.replaceAll("\\", "/");
  if (/^(?:\/|[a-z]:)|\0/i.test(name) || name.split("/").includes("..")) throw unsafePath(stored);
  return name;
}

const unsafePath = (name: string) => new Refusal(`unsafe path in archive: ${name}`);

interface Unpacking {
  target: string;
  limits: ArchiveLimits;
  /** The paths of the files. Each is added before the file is written, so that incomplete files can be removed too. */
  written: string[];
}

async function unpack(
  zip: ZipFile,
  entries: readonly NamedEntry[],
  { target, limits, written }: Unpacking,
): Promise<void> {
  let total = 0;
  async function* counted(content: AsyncIterable<Uint8Array>) {
    for await (const chunk of content) {
      total += chunk.length;
      if (total > limits.maxBytes) throw new Refusal(`too large (over ${limits.maxBytes} bytes unpacked)`);
      yield chunk;
    }
  }
  for (const { name, entry } of entries) {
    if (INSTRUCTION_FILES.test(name)) continue;
    const path = resolve(target, name);
    const folder = name.endsWith("/") ? path : dirname(path);
    // Check the real path, because the target folder may come from a stranger too and contain symlinks to anywhere.
    if (!(await resolvesInside(target, folder))) throw unsafePath(name);
    await mkdir(folder, { recursive: true });
    if (folder === path) continue;
    const content = await zip.openReadStreamPromise(entry);
    written.push(path);
    await writeWorkspaceFile(path, counted(content));
  }
}
