import { mkdir, readdir, stat } from "node:fs/promises";
import { dirname, isAbsolute, join, normalize, resolve } from "node:path";
import { isPlainName } from "../../../common/plain-name.js";
import { remoteOriginUrl } from "../../agents/git/repo-identity.js";
import { keepingOf, repoShape } from "../../agents/git/repo-shape.js";
import { gitNew } from "../../agents/git/run-git.js";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { typedFolder, withHome } from "../../lib/typed-folder.js";
import { listVolumes, type NamedFolder } from "./list-volumes.js";

export interface DirectoryListing {
  current: string;
  parent: string;
  entries: NamedFolder[];
  mounts: NamedFolder[];
  /** Why `current` isn't the requested folder, or why its folders can't be listed. */
  error?: string;
}

const names = new Intl.Collator();

export async function browseFolder({
  path,
  includeHidden = false,
}: {
  path?: string;
  includeHidden?: boolean;
}): Promise<DirectoryListing> {
  const wanted = withHome(path || "~");
  const current = resolve(wanted);
  const [{ entries, error }, mounts] = await Promise.all([
    readFolders(current, includeHidden),
    listVolumes(),
  ]);
  const problem = isAbsolute(wanted) ? error : `Not an absolute path: ${wanted}`;
  return { current, parent: dirname(current), entries, mounts, ...(problem && { error: problem }) };
}

async function readFolders(
  folder: string,
  includeHidden: boolean,
): Promise<{ entries: NamedFolder[]; error?: string }> {
  try {
    const found = await readdir(folder, { withFileTypes: true });
    const shown = found.filter(({ name }) => includeHidden || !name.startsWith("."));
    const areFolders = await Promise.all(
      shown.map((entry) =>
        entry.isSymbolicLink() ? leadsToFolder(join(folder, entry.name)) : entry.isDirectory(),
      ),
    );
    const entries = shown
      .filter((_, index) => areFolders[index])
      .map(({ name }) => ({ name, path: join(folder, name) }))
      .sort((a, b) => names.compare(a.name, b.name));
    return { entries };
  } catch (error) {
    const isNone = isMissing(error) || errorCode(error) === "ENOTDIR";
    return { entries: [], error: isNone ? `No such folder: ${folder}` : `${folder} can't be read.` };
  }
}

function leadsToFolder(link: string): Promise<boolean> {
  return stat(link).then(
    (target) => target.isDirectory(),
    () => false,
  );
}

export async function createFolderOnDisk(input: { parent: string; name: string }): Promise<NamedFolder> {
  if (!isAbsolute(input.parent)) {
    throw new RpcError("BAD_REQUEST", "Parent directory must be an absolute path");
  }
  const parent = normalize(input.parent);
  if (!(await stat(parent).catch(() => null))) {
    throw new RpcError("BAD_REQUEST", `Parent directory does not exist: ${parent}`);
  }
  const name = input.name.trim();
  if (!isPlainName(name)) {
    throw new RpcError(
      "BAD_REQUEST",
      "Folder name must be a single path segment without separators or control characters",
    );
  }
  const path = join(parent, name);
  try {
    await mkdir(path);
  } catch (error) {
    if (errorCode(error) === "EEXIST") {
      throw new RpcError("CONFLICT", `A folder named "${name}" already exists`);
    }
    throw new RpcError("INTERNAL_SERVER_ERROR", `Failed to create directory: ${errorMessage(error)}`);
  }
  return { path, name };
}

interface LocalFolder {
  exists: boolean;
  origin: string | null;
  /** Whether the folder is neither part of a repository nor contains one. */
  isWithoutGit?: true;
  /** If the folder is only a part of a repository, that repository's folder. */
  partOf?: string;
}

/** Checks a folder that may become a project's: whether it exists, and which repository contains its files. */
export async function checkLocalRepo({ path }: { path: string }): Promise<LocalFolder> {
  // Without git, every repository looks unreadable. The user would be asked to allow the folder, which wouldn't help.
  if ((await gitNew(["--version"])).code !== 0) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Git can't be started. Install git (xcode-select --install on macOS).",
    );
  }
  const folder = typedFolder(path);
  if (!(await entryExists(folder))) return { exists: false, origin: null };
  const [shape, origin] = await Promise.all([repoShape(folder), remoteOriginUrl(folder)]);
  const keeping = shape.kind === "none" ? await keepingOf(folder) : null;
  if (keeping?.kind === "none") return { exists: true, origin, isWithoutGit: true };
  return { exists: true, origin, ...(keeping?.kind === "part" && { partOf: keeping.of }) };
}
