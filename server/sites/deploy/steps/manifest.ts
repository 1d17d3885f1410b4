import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { isObject } from "../../../../common/json.js";

/** A file that the user approved for upload. */
export interface ManifestEntry {
  /** Relative to the site's folder, in Unicode's composed form (NFC). */
  path: string;
  size: number;
  sha256: string;
}

const PIECE_BYTES = 256 * 1024;

/** Reads the file in pieces, because reading a whole video at once would block the terminals. */
export async function sha256Of(file: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(file, { highWaterMark: PIECE_BYTES })) hash.update(piece);
  return hash.digest("hex");
}

/** Returns the files that the stage step recorded. Null if the value isn't a list of files. */
export function manifestOf(value: unknown): ManifestEntry[] | null {
  return Array.isArray(value) && value.every(isEntry) ? value : null;
}

function isEntry(value: unknown): value is ManifestEntry {
  if (!isObject(value)) return false;
  const { path, size, sha256 } = value;
  return typeof path === "string" && isInside(path) && typeof size === "number" && typeof sha256 === "string";
}

/**
 * Whether a path stays in the site's folder. This must be checked, because the list comes from the team cloud and could
 * name any file on this machine.
 */
function isInside(path: string): boolean {
  return (
    !/^[/\\]|\\|\0/.test(path) &&
    path.split("/").every((part) => part !== "" && part !== "." && part !== "..")
  );
}

export function isSameManifest(one: readonly ManifestEntry[], other: readonly ManifestEntry[]): boolean {
  return digestList(one) === digestList(other);
}

function digestList(manifest: readonly ManifestEntry[]): string {
  return JSON.stringify(manifest.map(({ path, size, sha256 }) => [path, size, sha256]).sort(byPath));
}

const byPath = ([one]: unknown[], [other]: unknown[]) => (String(one) < String(other) ? -1 : 1);
