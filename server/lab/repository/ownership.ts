import { isObject, parseJson } from "../../../common/json.js";
import { isMissing } from "../../lib/file-error.js";
import { readPinnedFile, readPinnedStart } from "../../lib/pinned-file.js";
import { GENERATED_MARKER } from "./markdown.js";

/** Says in a JSON file what the marker says in Markdown. */
export const GENERATED_BY = "plenara-designer";

/** Whose a file is. What can't be read counts as somebody else's. */
export type Ownership = "absent" | "ours" | "foreign";

/** Many times what a full blueprint takes. */
const MAX_FILE_BYTES = 64 * 1024 * 1024;
const MARKER_BYTES = 256;

export async function markdownOwnership(path: string): Promise<Ownership> {
  return ownershipOf(() => readPinnedStart(path, MARKER_BYTES), startsWithMarker);
}

/** A file belongs to the blueprint whose id it names. */
export async function jsonOwnership(path: string, blueprintId: string): Promise<Ownership> {
  return ownershipOf(
    () => readPinnedFile(path, MAX_FILE_BYTES),
    (bytes) => designOf(bytes)?.id === blueprintId,
  );
}

export async function hasGeneratedMarker(path: string): Promise<boolean> {
  return (await markdownOwnership(path)) === "ours";
}

/** The blueprint in a generated JSON file, as far as it is one; null for any other file. */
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
