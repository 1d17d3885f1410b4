import { readlink } from "node:fs/promises";
import { dirname, isAbsolute, join, parse, sep } from "node:path";

/** The operating system follows at most this many links in one path. */
const MAX_LINKS = 40;

/**
 * Checks whether a path leads through a folder that is different for each process, such as `/proc/self/cwd`. Git runs
 * in the repository, so it would find another file there than we do.
 */
export async function leadsThroughProcess(path: string): Promise<boolean> {
  let { root: at } = parse(path);
  let names = path.slice(at.length).split(sep);
  for (let links = 0; links <= MAX_LINKS; ) {
    const name = names.shift();
    if (name === undefined) return false;
    if (name === "..") at = dirname(at);
    if (name === "" || name === "." || name === "..") continue;
    const next = join(at, name);
    if (next === "/proc" || next === "/dev") return true;
    const target = await readlink(next).catch(() => null);
    if (target === null) at = next;
    else {
      links += 1;
      if (isAbsolute(target)) at = parse(target).root;
      names = [...target.split(sep), ...names];
    }
  }
  return false;
}
