import { realpath } from "node:fs/promises";
import { dirname, join, posix, relative, resolve, sep, win32 } from "node:path";
import { errorCode } from "../../lib/file-error.js";
import { RpcError } from "../../lib/rpc-error.js";
import { toFocusRpcError, WorkspacePathError } from "../errors.js";

export interface ResolvedPath {
  realRoot: string;
  abs: string;
  /** Relative to the working folder, with "/" as separator. Empty for the working folder itself. */
  rel: string;
}

export interface ResolveOptions {
  forWrite?: boolean;
  /** Whether to follow a symlink at the end of the path. Defaults to true. Use false to change the symlink itself. */
  followFinal?: boolean;
}

const ESCAPES = "Path escapes the working directory";

/** Only Windows uses the backslash as a separator. Elsewhere it can be part of a name. */
const SEPARATORS = process.platform === "win32" ? /[/\\]+/ : /\/+/;

/** Resolves a path that comes from the page. Throws if it is invalid or leads out of the working folder. */
export async function resolveInWorkspace(
  folder: string,
  path: string,
  options: ResolveOptions = {},
): Promise<ResolvedPath> {
  const realRoot = await realpath(folder).catch(() => {
    throw new WorkspacePathError("no-root", "Working directory not found");
  });
  const target = resolve(realRoot, ...segmentsOf(path));
  if (!isWithin(realRoot, target)) throw new WorkspacePathError("outside", ESCAPES);
  if (options.followFinal === false && target !== realRoot) {
    const parent = await realPathOfDeepest(dirname(target));
    return checkResolvedPath(realRoot, join(parent, target.slice(dirname(target).length)), options);
  }
  return checkResolvedPath(realRoot, await realPathOfDeepest(target), options);
}

export function checkResolvedPath(realRoot: string, abs: string, { forWrite }: ResolveOptions): ResolvedPath {
  if (!isWithin(realRoot, abs)) throw new WorkspacePathError("outside", ESCAPES);
  const rel = relative(realRoot, abs).split(sep).join("/");
  if (forWrite && rel === "")
    throw new WorkspacePathError("invalid", "Cannot write the working directory itself");
  if (forWrite && rel.split("/").some((part) => part.toLowerCase() === ".git"))
    throw new WorkspacePathError("git-internal", "Refusing to write inside a .git folder");
  return { realRoot, abs, rel };
}

/** Returns the path relative to the working folder, as git expects it. Doesn't follow a symlink at its end. */
export async function workspaceRelPath(folder: string, path: string): Promise<string> {
  const { rel } = await resolveInWorkspace(folder, path, { followFinal: false }).catch((error: unknown) => {
    throw toFocusRpcError(error);
  });
  if (rel === "") throw new RpcError("BAD_REQUEST", "That is the working folder itself");
  return rel;
}

/** Names like this are refused, because some programs would treat them as options. */
export function isLikeOption(name: string): boolean {
  return name.startsWith("-");
}

function segmentsOf(path: string): string[] {
  const segments = path.split(SEPARATORS).filter((part) => part !== "" && part !== ".");
  const isAbsolute = posix.isAbsolute(path) || win32.isAbsolute(path);
  if (isAbsolute || path.includes("\0") || segments.some(isLikeOption))
    throw new WorkspacePathError("invalid", "Invalid path");
  return segments;
}

function isWithin(folder: string, path: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

/** Resolves the symlinks in a path that may not exist yet. */
async function realPathOfDeepest(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    const code = errorCode(error);
    if (code !== "ENOENT" && code !== "ENOTDIR") throw new WorkspacePathError("invalid", "Invalid path");
  }
  const parent = dirname(path);
  if (parent === path) throw new WorkspacePathError("outside", ESCAPES);
  return join(await realPathOfDeepest(parent), path.slice(parent.length));
}
