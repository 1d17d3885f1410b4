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
  /** What mounts the design's scene on its page. */
  mountScript: z.string().optional(),
  /** The stylesheets as pages of another system load them. */
  scoped: z.object({ scope: z.string(), stylesheets: z.record(z.string(), z.string()) }).optional(),
});
const manifestSchema = z.looseObject({
  designId: z.unknown().optional(),
  designDir: z.string().default(""),
  bundle: bundleSchema.optional(),
});

/** The studio's engine as an export brings it along: `sha256` has the sum of each of its files. */
export type StudioBundle = z.infer<typeof bundleSchema>;
/** What the studio notes beside an export. */
export type StudioExportManifest = z.infer<typeof manifestSchema>;

export interface StudioExport {
  /** Where no link leads any further. */
  dir: string;
  manifest: StudioExportManifest;
}

export function studioExportsRoot({ studioExportsDir }: Pick<AppConfig, "studioExportsDir">): string {
  return studioExportsDir?.trim() || join(getStudioDataDir(), "exports");
}

const EXPORT_TIME = /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/;

/** A page names the folder, and what is in it gets published: only a real export of the design passes. */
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

/** The pages that differ from an earlier export, or that it lacks. Null when that one is gone. */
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

/** The files of the engine that the site doesn't hold as they are now. */
export function changedBundleAssets(
  deployed: Readonly<Record<string, string>>,
  sums: Readonly<Record<string, string>>,
): string[] {
  return Object.keys(sums)
    .filter((name) => !Object.hasOwn(deployed, name) || deployed[name] !== sums[name])
    .sort();
}
