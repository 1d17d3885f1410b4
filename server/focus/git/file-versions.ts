import { lstat, readlink } from "node:fs/promises";
import { join } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { entryExists } from "../../lib/file-there.js";
import { FileOpError } from "../errors.js";
import { FOCUS_FILE_MAX_BYTES, type LineEnd, readWorkspaceFile } from "../files/read-file.js";
import type { SnapshotEntry } from "../snapshots/snapshot-store.js";
import { objectNamed } from "./ask-git.js";

/** One side of a diff. */
export interface FileVersion {
  /** Null if the version doesn't exist or can't be shown. */
  text: string | null;
  binary: boolean;
  tooLarge: boolean;
  eol: LineEnd;
  /** Whether the text can't be edited, for example because saving it would change other parts of the file. */
  lossy: boolean;
  /**
   * Whether this is a nested repository. Git only stores the id of its commit, and `text` is the line that git shows
   * for it.
   */
  isRepository?: true;
  /** The hash of a text or image on disk. Null or missing for any other version. */
  hash?: string | null;
}

export const NO_VERSION: FileVersion = {
  text: null,
  binary: false,
  tooLarge: false,
  eol: "lf",
  lossy: false,
};

const BINARY_TEST_CHARACTERS = 8_000;
const MISSING: readonly FileOpError["code"][] = ["NOT_FOUND", "NOT_A_DIRECTORY", "IS_DIRECTORY"];

export async function readWorkingVersion(folder: string, path: string): Promise<FileVersion> {
  const fullPath = join(folder, path);
  const link = await linkTarget(fullPath);
  // Show a symlink's target as its text, because that is what git stores.
  if (link !== null) return { ...NO_VERSION, text: link, lossy: true, hash: null };
  const read = await readWorkspaceFile(folder, path).catch((error: unknown) => {
    // Also treat the file as missing if a folder has replaced it, or if a file has replaced one of its parent folders.
    if (error instanceof FileOpError && MISSING.includes(error.code)) return null;
    throw error;
  });
  if (read === null && (await entryExists(join(fullPath, ".git"))))
    return repositoryVersion(await headOf(fullPath));
  if (read === null) return { ...NO_VERSION, hash: null };
  if (read.kind === "tooLarge") return { ...NO_VERSION, tooLarge: true, hash: null };
  if (read.kind !== "text")
    return { ...NO_VERSION, binary: true, hash: read.kind === "image" ? read.hash : null };
  const { content: text, eol, readOnly, hash } = read;
  return { ...NO_VERSION, text, eol, lossy: readOnly !== false, hash };
}

export async function linkTarget(path: string): Promise<string | null> {
  const stats = await lstat(path).catch((error: unknown) => {
    if (isMissing(error) || errorCode(error) === "ENOTDIR") return null;
    throw error;
  });
  return stats?.isSymbolicLink() ? readlink(path) : null;
}

/**
 * Reads a version from git. `spec` is a path in a commit, such as "HEAD:./a.txt", or in the index, such as ":./a.txt".
 */
export async function readBlobVersion(folder: string, spec: string): Promise<FileVersion> {
  const options = { timeoutMs: 10_000, maxBytes: FOCUS_FILE_MAX_BYTES };
  const blob = await gitRead(folder, ["cat-file", "blob", spec], options);
  if (blob.truncated) return { ...NO_VERSION, tooLarge: true };
  if (blob.code === 0) return decodeBlobText(blob.stdout);
  // Only treat the version as missing if git finds no object. Otherwise an error would look like an empty file, and
  // saving that would delete the text.
  const id = await objectNamed(folder, spec);
  if (id === null) return NO_VERSION;
  const kind = await kindOf(folder, spec);
  if (kind === "repository") return repositoryVersion(id);
  if (kind === "folder") return NO_VERSION;
  throw new Error(blob.stderr.trim() || "Git could not read this version of the file.");
}

/**
 * Returns what kind of object git has at a path. Uses git's list of files, because the commit of a nested repository
 * isn't stored in the outer repository and can't be read there.
 */
async function kindOf(folder: string, spec: string): Promise<"repository" | "folder" | "file"> {
  const [commit = "", path = ""] = spec.split(/:\.\/(.*)/s);
  const listing = commit ? ["ls-tree", "-z", commit] : ["ls-files", "-s", "-z"];
  const args = ["--literal-pathspecs", ...listing, "--", path];
  const { stdout } = await gitRead(folder, args, { timeoutMs: 5_000, check: true });
  if (stdout.startsWith("160000 ")) return "repository";
  return stdout.startsWith("040000 ") ? "folder" : "file";
}

/** Returns the id of a repository's current commit. Empty if it has no commit yet. */
async function headOf(repository: string): Promise<string> {
  return (await objectNamed(repository, "HEAD")) ?? "";
}

function repositoryVersion(commit: string): FileVersion {
  const text = commit && `Subproject commit ${commit}\n`;
  return { ...NO_VERSION, text, lossy: true, hash: null, isRepository: true };
}

export function decodeBlobText(text: string): FileVersion {
  if (text.slice(0, BINARY_TEST_CHARACTERS).includes("\0")) return { ...NO_VERSION, binary: true };
  const eol = text.includes("\r\n") ? "crlf" : "lf";
  const lossy =
    text.includes("\uFFFD") || /\r(?!\n)/.test(text) || (eol === "crlf" && /(?<!\r)\n/.test(text));
  return { ...NO_VERSION, text: eol === "crlf" ? text.replaceAll("\r\n", "\n") : text, eol, lossy };
}

export function snapshotVersion(entry: SnapshotEntry): FileVersion {
  if (entry.kind === "text") return decodeBlobText(entry.text);
  return entry.kind === "tooLarge" ? { ...NO_VERSION, tooLarge: true } : NO_VERSION;
}
