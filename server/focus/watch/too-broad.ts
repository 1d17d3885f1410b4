import { realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { parse, resolve } from "node:path";
import { isInside } from "../../lib/paths-inside.js";

/** Whether a folder is a whole disk or contains the home folder. Such folders are neither watched nor recorded. */
export async function isTooBroadToWatch(folder: string): Promise<boolean> {
  const [real, home] = await Promise.all([realPathOr(folder), realPathOr(homedir())]);
  return real === parse(real).root || isInside(home, real);
}

/** Returns the real path, or the path itself if nothing exists there. */
export function realPathOr(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}
