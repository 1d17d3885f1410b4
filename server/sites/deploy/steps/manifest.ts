import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { isObject } from "../../../../common/json.js";

/** A file as it was approved. */
export interface ManifestEntry {
  /** Among the site's pages, in composed letters. */
  path: string;
  size: number;
  sha256: string;
}

const PIECE_BYTES = 256 * 1024;

/** Piece by piece: a film at once would hold up the terminals. */
export async function sha256Of(file: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(file, { highWaterMark: PIECE_BYTES })) hash.update(piece);
  return hash.digest("hex");
}

/** What the stage step has recorded; null when that is no list of files. */
export function manifestOf(value: unknown): ManifestEntry[] | null {
  return Array.isArray(value) && value.every(isEntry) ? value : null;
}

function isEntry(value: unknown): value is ManifestEntry {
  if (!isObject(value)) return false;
  const { path, size, sha256 } = value;
  return typeof path === "string" && isInside(path) && typeof size === "number" && typeof sha256 === "string";
}

/** The list comes from elsewhere, and names files of this machine. */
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
