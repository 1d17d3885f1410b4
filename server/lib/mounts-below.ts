import { realpath } from "node:fs/promises";
import { relative } from "node:path";
import { isInside } from "./paths-inside.js";
import { runProcess } from "./process/run-process.js";

/**
 * Returns the paths in a folder where other disks, servers or folders are mounted. Deleting files there would delete
 * the originals.
 */
export async function mountsBelow(folder: string): Promise<string[]> {
  const [top, { stdout }] = await Promise.all([realpath(folder), runProcess("mount", [])]);
  // A line is like "/dev/sda on /home/me/disk type ext4 (rw)". On macOS, it has no type.
  const mounts = stdout.split("\n").map((line) => {
    const [, ...rest] = line.slice(0, Math.max(line.lastIndexOf(" ("), 0)).split(" on ");
    return rest.join(" on ").replace(/ type \S+$/, "");
  });
  return mounts
    .filter((mount) => mount !== "" && mount !== top && isInside(mount, top))
    .map((mount) => `${relative(top, mount)}/`);
}
