import { readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";

export interface NamedFolder {
  name: string;
  path: string;
}

interface System {
  platform?: NodeJS.Platform;
  /** The top folder of the file system. Only tests use another one. */
  root?: string;
}

/** Returns the folders where users can start to browse: their home folder, the mounted disks and the top folder. */
export async function listVolumes({
  platform = process.platform,
  root = "/",
}: System = {}): Promise<NamedFolder[]> {
  const mounted = await Promise.all(mountFolders(platform).map((folder) => subFolders(join(root, folder))));
  return [
    { name: "Home", path: homedir() },
    ...mounted.flat().filter(({ name }) => platform !== "darwin" || name !== "Macintosh HD"),
    { name: "/", path: "/" },
  ];
}

function mountFolders(platform: NodeJS.Platform): string[] {
  const user = process.env.USER ?? "";
  if (platform === "linux") return [`run/media/${user}`, `media/${user}`, "mnt"];
  return platform === "darwin" ? ["Volumes"] : [];
}

async function subFolders(folder: string): Promise<NamedFolder[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => ({ name, path: join(folder, name) }));
}
