import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { parseJson } from "../../../../common/json.js";
import { errorMessage, logWarning } from "../../../lib/log.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import type { Capability } from "../registry/capability.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { materializeCapabilities, untouchedSkills } from "./materialize.js";
import { changeSkills, skillNames, skillsIn } from "./skill-folder.js";

/**
 * The registry's list when a folder's skills were last written. If the list hasn't changed, they needn't be written
 * again.
 */
const resolvedSchema = z.object({
  family: z.string(),
  entries: z.array(z.object({ id: z.string(), version: z.number().nullable() })),
  /** The address of the team cloud with the registry. */
  cloud: z.string().optional(),
});

type Resolved = z.infer<typeof resolvedSchema>;

const resolvedPath = (folder: string) => join(folder, ".claude", ".capabilities-resolved.json");

/** Makes the next sync write the registry's skills again. */
export const forgetResolved = (folder: string) => rm(resolvedPath(folder), { force: true });

type Registry = Pick<CapabilityClient, "list" | "files"> & Partial<Pick<CapabilityClient, "workersUrl">>;

/**
 * Removes the skills that a folder got from another organization's registry, unless the user has changed them. They may
 * have replaced some of the app's own skills, so call `placeAppSkills` afterwards.
 */
export async function dropFormerSkills(folder: string, cloud: string | undefined): Promise<void> {
  const known = (await readResolved(folder))?.cloud;
  if (!cloud || !known || known === cloud) return;
  await changeSkills(folder, async () => {
    for (const name of await untouchedSkills(folder, new Set())) {
      await rm(join(skillsIn(folder), name), { recursive: true, force: true });
    }
    await forgetResolved(folder);
  });
}

/**
 * Updates a folder with the skills of a family, and returns the folder. If the registry can't be read, the existing
 * skills stay. Null if the folder has no skills in the end.
 */
export async function syncCapabilitySkills(
  family: string,
  folder: string,
  client: Registry | null,
): Promise<string | null> {
  try {
    // Call this even without a registry, because it restores skills that an interrupted change left behind.
    await changeSkills(folder, async () => {});
    if (client && (await syncFamily(family, folder, client))) return folder;
  } catch (error) {
    logWarning(
      "capabilities",
      `falling back to the local floor for family "${family}": ${errorMessage(error)}. ` +
        "Using the locally materialized skills, which may be stale.",
    );
  }
  return (await skillNames(folder)).length > 0 ? folder : null;
}

/** Writes the skills of a family, unless the folder already has them. False if the family has none. */
async function syncFamily(family: string, folder: string, client: Registry): Promise<boolean> {
  const capabilities = await client.list(family);
  if (capabilities.length === 0) return false;
  const resolved = resolvedOf(family, capabilities, client.workersUrl);
  const isCurrent = isSame(await readResolved(folder), resolved) && (await skillNames(folder)).length > 0;
  if (isCurrent) return true;
  const set = await mapInParallel(capabilities, FILES_AT_ONCE, async (record) => ({
    record,
    files: await client.files(record.id),
  }));
  await materializeCapabilities(folder, set);
  await mkdir(join(folder, ".claude"), { recursive: true });
  await writeFile(resolvedPath(folder), JSON.stringify(resolved));
  return true;
}

function resolvedOf(family: string, capabilities: readonly Capability[], cloud?: string): Resolved {
  const entries = capabilities.map(({ id, version }) => ({ id, version: version ?? null }));
  entries.sort((one, other) => one.id.localeCompare(other.id));
  return { family, entries, ...(cloud && { cloud }) };
}

async function readResolved(folder: string): Promise<Resolved | null> {
  const text = await readFile(resolvedPath(folder), "utf8").catch(() => "");
  return resolvedSchema.safeParse(parseJson(text)).data ?? null;
}

/**
 * Checks whether the registry's list is unchanged. Skills without a published version always count as changed, because
 * their content can change without a new version.
 */
function isSame(known: Resolved | null, { family, entries, cloud }: Resolved): boolean {
  return (
    known?.family === family &&
    known.cloud === cloud &&
    known.entries.length === entries.length &&
    entries.every(({ id, version }, at) => {
      const other = known.entries[at];
      return version !== null && other?.id === id && other.version === version;
    })
  );
}
