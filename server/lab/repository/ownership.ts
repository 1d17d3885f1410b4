import { isObject, parseJson } from "../../../common/json.js";
import { isMissing } from "../../lib/file-error.js";
import { readPinnedFile, readPinnedStart } from "../../lib/pinned-file.js";
import { GENERATED_MARKER } from "./markdown.js";

/** Marks a JSON file as generated, like the marker in Markdown files. */
export const GENERATED_BY = "plenara-designer";

/** Whether a file is ours. A file that can't be read counts as foreign. */
export type Ownership = "absent" | "ours" | "foreign";

/** Larger files aren't read. This is many times the size of a full blueprint. */
const MAX_FILE_BYTES = 64 * 1024 * 1024;
const MARKER_BYTES = 256;

export async function markdownOwnership(path: string): Promise<Ownership> {
  return ownershipOf(() => readPinnedStart(path, MARKER_BYTES), startsWithMarker);
}

/** Returns "ours" if a JSON file was generated for the blueprint with this id. */
export async function jsonOwnership(path: string, blueprintId: string): Promise<Ownership> {
  return ownershipOf(
    () => readPinnedFile(path, MAX_FILE_BYTES),
    (bytes) => designOf(bytes)?.id === blueprintId,
  );
}

export async function hasGeneratedMarker(path: string): Promise<boolean> {
  return (await markdownOwnership(path)) === "ours";
}

/** Returns the blueprint in a generated JSON file. It isn't validated yet. Null for any other file. */
export async function readGeneratedDesign(path: string): Promise<Record<string, unknown> | null> {
  return designOf(await readPinnedFile(path, MAX_FILE_BYTES).catch(() => null));
}

async function ownershipOf(
  read: () => Promise<Buffer>,
  isOurs: (bytes: Buffer) => boolean,
): Promise<Ownership> {
  try {
    return isOurs(await read()) ? "ours" : "foreign";
  } catch (error) {
    return isMissing(error) ? "absent" : "foreign";
  }
}

function startsWithMarker(bytes: Buffer): boolean {
  return bytes.toString("utf8").startsWith(GENERATED_MARKER);
}

function designOf(bytes: Buffer | null): Record<string, unknown> | null {
  const file = bytes && parseJson(bytes.toString("utf8"));
  return isObject(file) && file.generatedBy === GENERATED_BY && isObject(file.design) ? file.design : null;
}
