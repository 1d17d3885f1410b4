import { readdir, readFile, realpath } from "node:fs/promises";
import { basename, join, sep } from "node:path";
import { z } from "zod";
import type { AppConfig } from "../../../common/records/config.js";
import { targetExists } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { getStudioDataDir } from "../../store/paths.js";

const bundleSchema = z.looseObject({
  files: z.array(z.string()).optional(),
  sha256: z.record(z.string(), z.string()).default({}),
  /** The script that puts the design's scene onto its page. */
  mountScript: z.string().optional(),
  /**
   * The stylesheets for pages that another system builds, such as Elementor. They only affect elements inside `scope`.
   */
  scoped: z.object({ scope: z.string(), stylesheets: z.record(z.string(), z.string()) }).optional(),
});
const manifestSchema = z.looseObject({
  designId: z.unknown().optional(),
  designDir: z.string().default(""),
  bundle: bundleSchema.optional(),
});

/** The studio's engine, which comes with each export. `sha256` has a checksum for each of its files. */
export type StudioBundle = z.infer<typeof bundleSchema>;
/** What the studio records next to an export. */
export type StudioExportManifest = z.infer<typeof manifestSchema>;

export interface StudioExport {
  /** The real path, without symlinks. */
  dir: string;
  manifest: StudioExportManifest;
}

export function studioExportsRoot({ studioExportsDir }: Pick<AppConfig, "studioExportsDir">): string {
  return studioExportsDir?.trim() || join(getStudioDataDir(), "exports");
}

const EXPORT_TIME = /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/;

/**
 * Returns an export and its manifest. Throws unless the folder is an export of this design, because the page chooses
 * the folder and its files get published.
 */
export async function checkStudioExport(
  root: string,
  folder: string,
  designId: string,
): Promise<StudioExport> {
  const realRoot = await realpath(root).catch(() => {
    throw new Error(`the studio exports folder does not exist: ${root}`);
  });
  const dir = await realpath(folder).catch(() => {
    throw new Error(`export folder not found: ${folder}`);
  });
  if (!dir.startsWith(realRoot + sep)) throw new Error("the folder is not under the studio exports folder");
  const name = basename(dir);
  if (!name.startsWith(`${designId}-`) || !EXPORT_TIME.test(name.slice(designId.length + 1))) {
    throw new Error(`not an export of ${designId}: ${name}`);
  }
  for (const file of ["index.html", "studio-engine.js"]) {
    if (!(await targetExists(join(dir, file)))) throw new Error(`the export has no ${file}`);
  }
  return { dir, manifest: await readManifest(`${dir}.json`, designId) };
}

async function readManifest(path: string, designId: string): Promise<StudioExportManifest> {
  const text = await readFile(path, "utf8").catch(() => {
    throw new Error("the export has no manifest beside it");
  });
  let manifest: StudioExportManifest;
  try {
    manifest = manifestSchema.parse(JSON.parse(text));
  } catch (error) {
    const reason = error instanceof z.ZodError ? z.prettifyError(error) : errorMessage(error);
    throw new Error(`the export manifest is unreadable: ${reason}`);
  }
  if (manifest.designId !== designId) {
    throw new Error(`the manifest is for ${String(manifest.designId)}, not ${designId}`);
  }
  return manifest;
}

/** Returns the pages that are new or have changed since an earlier export. Null if that export no longer exists. */
export async function changedExportPages(before: string, now: string): Promise<string[] | null> {
  if (!(await targetExists(before))) return null;
  const pages = (await readdir(now)).filter((name) => name.endsWith(".html")).sort();
  const changed: string[] = [];
  for (const page of pages) {
    const known = await readFile(join(before, page)).catch(() => null);
    if (!known?.equals(await readFile(join(now, page)))) changed.push(page);
  }
  return changed;
}

/** Returns the engine's files that the site lacks or has in another version. */
export function changedBundleAssets(
  deployed: Readonly<Record<string, string>>,
  sums: Readonly<Record<string, string>>,
): string[] {
  return Object.keys(sums)
    .filter((name) => !Object.hasOwn(deployed, name) || deployed[name] !== sums[name])
    .sort();
}
