import { createHash } from "node:crypto";
import { closeSync, openSync, readlinkSync, readSync } from "node:fs";
import { mkdir, mkdtemp } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";

interface BrowserFolderOptions {
  platform?: NodeJS.Platform;
  home?: string;
}

/**
 * Returns a folder that a browser can use in place of the `usual` one. A browser from a snap, such as Ubuntu's
 * Chromium, can't write to hidden folders and doesn't see our temporary ones. So it gets a folder inside its snap's
 * data.
 */
export function browserFolder(
  executable: string | null,
  usual: string,
  { platform = process.platform, home = homedir() }: BrowserFolderOptions = {},
): string {
  const snap = platform === "linux" && executable ? snapOf(executable) : null;
  if (!snap) return usual;
  // Add a hash of the whole path, because each data directory needs its own browser profile.
  const mark = createHash("sha256").update(usual).digest("hex").slice(0, 8);
  return join(home, "snap", snap, "common", "plenara", `${basename(usual)}-${mark}`);
}

/** Creates a temporary folder that this process and the browser can both use. */
export async function makeBrowserTemp(executable: string, prefix: string): Promise<string> {
  const folder = browserFolder(executable, tmpdir());
  await mkdir(folder, { recursive: true, mode: 0o700 });
  return mkdtemp(join(folder, prefix));
}

const SNAP_PROGRAM = /\/snap\/bin\/([\w.+-]+)/;
const MAX_LINKS = 8;
const SCRIPT_BYTES = 4_096;

/**
 * Returns the name of the snap that a browser belongs to. Null if it isn't from a snap. The browser's path isn't
 * enough: `/usr/bin/chromium-browser` may be a symlink to the snap's program, or a script that starts it.
 */
function snapOf(executable: string): string | null {
  let path = executable;
  for (let links = 0; links < MAX_LINKS; links++) {
    const name = SNAP_PROGRAM.exec(path)?.[1];
    if (name) return name;
    const target = linkTarget(path);
    if (target === null) break;
    path = resolve(dirname(path), target);
  }
  return SNAP_PROGRAM.exec(startOfScript(path))?.[1] ?? null;
}

function linkTarget(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}

/** Returns the start of a script. Empty if the program isn't a script or can't be read. */
function startOfScript(path: string): string {
  let file: number | undefined;
  try {
    file = openSync(path, "r");
    const start = Buffer.alloc(SCRIPT_BYTES);
    const text = start.toString("latin1", 0, readSync(file, start, 0, SCRIPT_BYTES, 0));
    return text.startsWith("#!") ? text : "";
  } catch {
    return "";
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
