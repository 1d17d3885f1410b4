import { readlink } from "node:fs/promises";
import { dirname, isAbsolute, join, parse, sep } from "node:path";

/** As many as the system follows in one path. */
const MAX_LINKS = 40;

/**
 * Whether a path leads through a place that is another one for each process, such as `/proc/self/cwd`: git, started in
 * the repository, finds a file there that we don't.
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
