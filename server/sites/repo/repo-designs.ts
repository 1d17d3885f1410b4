import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { isObject, parseJson } from "../../../common/json.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";

/** Returns the path of this machine's clone of the shared design repository. */
export const dnaRepoDir = getDesignRepoDir;

export interface DeployInfo {
  liveUrl: string | null;
  run: string | null;
  lastDeployedAt: string | null;
}

export interface RepoDesign {
  /** "clients/<client>/<design>" */
  repoPath: string;
  client: string;
  title: string;
  version: number | null;
  previewUrl: string | null;
  sourceCardId: string | null;
  updatedAt: string | null;
  /**
   * The repository with the site's files, as it was recorded when the site was registered: the shared one, or the
   * site's own.
   */
  repo: string | null;
  deploy: DeployInfo | null;
}

export interface RepoDesigns {
  designs: RepoDesign[];
  clonedAt: string | null;
  /** Why there are no designs to list. */
  reason?: string;
}

const text = (value: unknown) => (typeof value === "string" ? value : null);
const filled = (value: unknown) => (typeof value === "string" && value.trim() ? value : null);

/** Returns the record of a design. Null if it has none, or if it can't be read. */
export async function readDesignAt(dir: string, repoPath: string): Promise<RepoDesign | null> {
  const record = parseJson(await readFile(join(dir, repoPath, "dna.json"), "utf8").catch(() => ""));
  if (!isObject(record)) return null;
  const [, client, design] = repoPath.split("/");
  return {
    repoPath,
    client: text(record.client) ?? client ?? "",
    title: filled(record.title) ?? design ?? repoPath,
    version: typeof record.version === "number" ? record.version : null,
    previewUrl: text(record.previewUrl),
    sourceCardId: text(record.sourceCardId),
    updatedAt: text(record.updatedAt),
    repo: filled(record.repo),
    deploy: parseDeployInfo(record.deploy),
  };
}

export function parseDeployInfo(value: unknown): DeployInfo | null {
  if (!isObject(value)) return null;
  return {
    liveUrl: filled(value.liveUrl),
    run: filled(value.run),
    lastDeployedAt: text(value.lastDeployedAt),
  };
}

/** Returns the designs in the shared repository, newest first, or the reason why there are none. */
export async function listRepoDesigns(dir = getDesignRepoDir()): Promise<RepoDesigns> {
  const clients = join(dir, "clients");
  const none = { designs: [], clonedAt: null };
  if (!(await stat(clients).catch(() => null)))
    return {
      ...none,
      reason:
        "The shared design repo is not on this machine yet. It clones itself the first time a design is published, or with Resync from Pages in Settings → Brand → Showcase.",
    };
  const names = await foldersIn(clients).catch(() => null);
  if (!names) return { ...none, reason: "The design repo could not be read." };
  const paths = await designPathsOf(dir, names);
  const designs = await mapInParallel(paths, FILES_AT_ONCE, (path) => readDesignAt(dir, path));
  const stats = await stat(join(dir, ".git")).catch(() => null);
  return {
    designs: sortDesigns(designs.filter((design) => design !== null)),
    clonedAt: stats?.mtime.toISOString() ?? null,
  };
}

/** Returns the folders of all designs, sorted by client and name. */
export async function designPathsOf(dir: string, clients?: readonly string[]): Promise<string[]> {
  const names = clients ?? (await foldersIn(join(dir, "clients")).catch(() => []));
  const paths = await mapInParallel(names, FILES_AT_ONCE, async (client) => {
    const designs = await foldersIn(join(dir, "clients", client)).catch(() => []);
    return designs.map((design) => `clients/${client}/${design}`);
  });
  return paths.flat();
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name)
    .sort();
}

export function sortDesigns(designs: readonly RepoDesign[]): RepoDesign[] {
  return [...designs].sort(
    (a, b) =>
      (b.updatedAt ?? "").localeCompare(a.updatedAt ?? "") ||
      a.client.localeCompare(b.client) ||
      a.title.localeCompare(b.title),
  );
}
