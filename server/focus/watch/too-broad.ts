import { realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { parse, resolve } from "node:path";
import { isInside } from "../../lib/paths-inside.js";

/** Whole home folders and disks are neither watched nor recorded: an agent there does without. */
export async function isTooBroadToWatch(folder: string): Promise<boolean> {
  const [real, home] = await Promise.all([realPathOr(folder), realPathOr(homedir())]);
  return real === parse(real).root || isInside(home, real);
}

/** The path itself where nothing is there yet. */
export function realPathOr(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}
