import { lstat, mkdir, mkdtemp, readdir, readFile, readlink, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { SnapshotStore } from "./snapshot-store.js";

/** Opens a working folder with a snapshot store. */
export async function openFolder(files: Record<string, string> = {}) {
  const top = await mkdtemp(join(tmpdir(), "s-"));
  const [folder, session] = [join(top, "work"), join(top, "session")];
  await Promise.all([folder, session].map((path) => mkdir(path)));
  await write(folder, files);
  return { folder, store: new SnapshotStore(join(session, "snapshots"), folder) };
}

/** Like `openFolder`, but the store isn't empty, so git stores each of the files as a single object. */
export async function openRecordedFolder(files: Record<string, string>) {
  const opened = await openFolder();
  await opened.store.capture("session");
  await write(opened.folder, files);
  return opened;
}

/** Writes files. A text that starts with "-> " creates a symlink, and one that starts with "#!" an executable file. */
export async function write(folder: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    const fullPath = join(folder, path);
    await mkdir(dirname(fullPath), { recursive: true });
    if (text.startsWith("-> ")) await symlink(text.slice("-> ".length), fullPath);
    else await writeFile(fullPath, text, { encoding: "latin1", mode: text.startsWith("#!") ? 0o755 : 0o644 });
  }
}

/** Returns the exact content of each file, marked if it is executable. */
export async function contentOf(folder: string): Promise<Record<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const content: Record<string, string> = {};
  for (const { name, parentPath } of entries) {
    // The name isn't valid UTF-8, so this decoded path doesn't exist.
    if (name.includes("\uFFFD")) continue;
    const fullPath = join(parentPath, name);
    const stats = await lstat(fullPath);
    if (stats.isDirectory()) continue;
    const isProgram = stats.isFile() && (stats.mode & 0o100) !== 0;
    const text = stats.isFile() ? await readFile(fullPath, "latin1") : `-> ${await readlink(fullPath)}`;
    content[fullPath.slice(folder.length + 1)] = `${isProgram ? "program " : ""}${text}`;
  }
  return content;
}
