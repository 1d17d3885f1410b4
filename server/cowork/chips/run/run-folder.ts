import { randomUUID } from "node:crypto";
import { lstat, mkdir } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { brandVoiceLines } from "../../../../common/brand/brand-voice.js";
import { renderBrandingYml } from "../../../../common/brand/branding-yml.js";
import { isPlainName } from "../../../../common/plain-name.js";
import { writeWorkspaceFile } from "../../../agents/session/workspace-files.js";
import { assertPlainName } from "../../../lib/plain-name.js";
import { currentBrand } from "../../../store/brand/current-brand.js";
import { ensureDir } from "../../../store/json-file.js";
import { getChipRunsDir } from "../../../store/paths.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { isStrictlyInside } from "../registry/capability.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import type { ChipSnapshot } from "./chip.js";
import type { InputFile } from "./chip-form-request.js";

/** A skill in the run folder, where the agent reads it. */
export interface SkillEntry {
  id: string;
  version: number;
  dir: string;
  hasSkillMd: boolean;
}

/**
 * Returns the path of the folder with what a run reads: its skills, the brand and uploaded files. Doesn't create it
 * yet.
 */
export function chipRunDir(runId: string = randomUUID()): string {
  return join(getChipRunsDir(), assertPlainName(runId, "run"));
}

/**
 * Writes the skill of a chip and the skills that it builds on. Writes none of them if one can't be fetched or is
 * unsafe.
 */
export async function materializeChipSkills(
  client: Pick<CapabilityClient, "versionFiles">,
  { id, version, dependsOn }: Pick<ChipSnapshot, "id" | "version" | "dependsOn">,
  runDir: string,
): Promise<SkillEntry[]> {
  const wanted = [{ id, version }, ...dependsOn];
  const unsafe = wanted.find((entry) => !isPlainName(entry.id));
  if (unsafe) throw new Error(`unsafe capability id: ${unsafe.id}`);
  const fetched = await mapInParallel(wanted, FILES_AT_ONCE, async (entry) => {
    const dir = join(runDir, "skills", entry.id);
    const files = await client.versionFiles(entry.id, entry.version);
    const outside = files.find(({ path }) => !isStrictlyInside(dir, path));
    if (outside) throw new Error(`unsafe path in capability ${entry.id}: ${outside.path}`);
    return { ...entry, dir, files };
  });
  const skills = fetched.filter(({ files }) => files.length > 0);
  const files = skills.flatMap(({ dir, files }) =>
    files.map(({ path, content }) => ({ path: join(dir, path), content })),
  );
  if (files.length > 0) await ensureDir(runDir);
  // Write one file after the other: if one fails, the folder is removed, and a write that is still running would create
  // it again.
  for (const { path, content } of files) {
    await mkdir(dirname(path), { recursive: true });
    await writeWorkspaceFile(path, content);
  }
  return skills.map(({ files: own, ...entry }) => ({
    ...entry,
    hasSkillMd: own.some(({ path }) => path === "SKILL.md"),
  }));
}

/** Writes the organization's brand guide and writing rules. Returns their folder, or null if there are neither. */
export async function writeBrandFolder(runDir: string): Promise<string | null> {
  const brand = currentBrand();
  const voice = brandVoiceLines(brand.voice);
  const guide = renderBrandingYml(brand);
  if (voice.length === 0 && guide === null) return null;
  const folder = await ownFolder(runDir, "brand");
  const rules =
    voice.length > 0
      ? ["The organization's writing rules. They still hold on client work:", ...voice]
      : ["No writing rules apply beyond the brand guide."];
  await writeWorkspaceFile(join(folder, "voice.md"), ["# Writing rules", "", ...rules, ""].join("\n"));
  if (guide !== null) await writeWorkspaceFile(join(folder, "branding.yml"), guide);
  return folder;
}

export async function writeInputFiles(runDir: string, files: readonly InputFile[]): Promise<void> {
  if (files.length === 0) return;
  await ensureDir(runDir);
  const input = await ownFolder(runDir, "input");
  for (const { relPath, bytes } of files) {
    const path = resolve(runDir, relPath);
    if (!isStrictlyInside(runDir, relPath) || !path.startsWith(join(input, "/"))) {
      throw new Error(`unsafe input path: ${relPath}`);
    }
    await mkdir(dirname(path), { recursive: true });
    await assertRealFolder(dirname(path), "input");
    await writeWorkspaceFile(path, bytes);
  }
}

async function ownFolder(runDir: string, kind: "brand" | "input"): Promise<string> {
  await ensureDir(runDir);
  await assertRealFolder(runDir, kind);
  const folder = join(runDir, kind);
  await mkdir(folder, { recursive: true });
  await assertRealFolder(folder, kind);
  return folder;
}

async function assertRealFolder(path: string, kind: string): Promise<void> {
  if (!(await lstat(path)).isDirectory()) throw new Error(`unsafe ${kind} folder: ${path}`);
}
