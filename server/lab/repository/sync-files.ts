import { lstat, readFile, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isObject, parseJson } from "../../../common/json.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { type BlueprintFiles, openBlueprintFiles, type Refusal, refuse } from "./blueprints-folder.js";
import { type BoardImage, type WrittenImages, writeBoardImages } from "./board-images.js";
import { boardImageName, legacyNames, UNNAMED_LEGACY_SET } from "./layout.js";
import { removeLegacyBlueprintFiles } from "./legacy-files.js";
import { blueprintMarkdown } from "./markdown.js";
import { GENERATED_BY } from "./ownership.js";

export type SyncResult = { ok: true; wrote: string[]; warnings?: string[] } | Refusal;

/**
 * Writes a blueprint's files into the folder that it describes, and removes those in the old layout. Doesn't touch
 * files unless they provably belong to the blueprint.
 */
export async function syncBlueprintFiles(
  blueprint: Blueprint,
  images: readonly BoardImage[] = [],
): Promise<SyncResult> {
  const files = await filesIn(blueprint.linkedDir, blueprint);
  if (!files.ok) return files;
  const pictures = await syncPictures(files, images);
  if (!pictures.ok) return pictures;
  const texts = textsOf(blueprint, files, new Set(images.map(({ boardKey }) => boardKey)));
  const wrote = await writeTexts(files, texts);

  const warnings = [...pictures.warnings];
  for (const names of [UNNAMED_LEGACY_SET, legacyNames(blueprint.syncSlug ?? "")]) {
    warnings.push(...(await removeLegacyBlueprintFiles(blueprint, names)));
  }
  return { ok: true, wrote: [...wrote, ...pictures.wrote], ...(warnings.length > 0 && { warnings }) };
}

/** A blueprint's Markdown and JSON files, ready to be written into a checkout of its repository. */
export interface BlueprintCopy {
  ok: true;
  /** The files that `write` will write. Empty if the checkout already has them with this content. */
  files: string[];
  write(): Promise<string[]>;
}

/**
 * Prepares a copy of a blueprint. Doesn't copy images, but the copied document shows those that the checkout already
 * has.
 */
export async function prepareCopy(blueprint: Blueprint, target: string): Promise<BlueprintCopy | Refusal> {
  const files = await filesIn(target, blueprint);
  if (!files.ok) return files;
  const pictured = new Set<string>();
  for (const key of Object.keys(blueprint.boards)) {
    const picture = await lstat(join(files.assetsDir, boardImageName(key))).catch(() => null);
    if (picture?.isFile()) pictured.add(key);
  }
  const texts = textsOf(blueprint, files, pictured);
  if (await isWritten(files, texts)) return { ok: true, files: [], write: async () => [] };
  return { ok: true, files: [files.md, files.json], write: () => writeTexts(files, texts) };
}

async function filesIn(target: string, { id, syncSlug }: Blueprint): Promise<BlueprintFiles | Refusal> {
  if (!syncSlug) return refuse("Blueprint has no sync slug");
  const stats = await stat(target).catch(() => null);
  if (!stats?.isDirectory()) return refuse("Linked directory does not exist");
  return openBlueprintFiles(target, { id, slug: syncSlug });
}

async function syncPictures(
  { assetsDir }: BlueprintFiles,
  images: readonly BoardImage[],
): Promise<WrittenImages | Refusal> {
  if (images.length > 0) return writeBoardImages(assetsDir, images);
  try {
    await rm(assetsDir, { recursive: true, force: true });
    return { ok: true, wrote: [], warnings: [] };
  } catch {
    return refuse(`Could not remove the stale assets directory: ${assetsDir}`);
  }
}

interface SyncTexts {
  markdown: string;
  json: string;
}

function textsOf(
  blueprint: Blueprint,
  { assetsDir }: BlueprintFiles,
  pictured: ReadonlySet<string>,
): SyncTexts {
  const { id, name, linkedDir, stack, boards, customTypes } = blueprint;
  const pathOf = (key: string) => `${basename(assetsDir)}/${boardImageName(key)}`;
  const paths = new Map([...pictured].map((key) => [key, pathOf(key)]));
  const file = {
    generatedBy: GENERATED_BY,
    generatedAt: new Date().toISOString(),
    design: { id, name, linkedDir, ...(stack && { stack }), boards, customTypes },
  };
  return {
    markdown: blueprintMarkdown(blueprint, paths),
    json: `${JSON.stringify(file, null, 2)}\n`,
  };
}

/**
 * Writes the JSON file last. If a sync is interrupted before that, the next sync still recognises the files that were
 * left behind.
 */
async function writeTexts({ md, json }: BlueprintFiles, texts: SyncTexts): Promise<string[]> {
  await replaceFile(md, texts.markdown, { mode: 0o644 });
  await replaceFile(json, texts.json, { mode: 0o644 });
  return [md, json];
}

/** Whether the files already have this content. Ignores the time when they were generated. */
async function isWritten({ md, json }: BlueprintFiles, texts: SyncTexts): Promise<boolean> {
  // This is safe, because `filesIn` has checked that both are our own regular files, or don't exist.
  const [markdown, known] = await Promise.all(
    [md, json].map((path) => readFile(path, "utf8").catch(() => "")),
  );
  return markdown === texts.markdown && isDeepStrictEqual(designIn(known ?? ""), designIn(texts.json));
}

function designIn(json: string): unknown {
  const file = parseJson(json);
  if (!isObject(file)) return undefined;
  const { generatedAt: _, ...rest } = file;
  return rest;
}
