import { join } from "node:path";
import { isMissing } from "../../../lib/file-error.js";
import { readStateFile, UnreadableFileError, updateJsonFile } from "../../../store/json-file.js";
import { getProjectDir } from "../../../store/paths.js";
import { type ProjectSecrets, projectSecretsSchema } from "./records.js";

/**
 * Returns a project's secrets. Empty if there is no file. Throws an `UnreadableFileError` if the file can't be parsed
 * or contains an invalid entry. Otherwise the next change would delete the user's other entries.
 */
export async function readProjectSecrets(slug: string): Promise<ProjectSecrets> {
  const path = secretsPath(slug);
  return parseSecrets((await readStateFile(path)).value, path);
}

/** Changes a project's secrets while no other process can. `change` may run twice, so it must not have side effects. */
export async function updateProjectSecrets(
  slug: string,
  change: (secrets: ProjectSecrets) => ProjectSecrets | Promise<ProjectSecrets>,
): Promise<void> {
  const path = secretsPath(slug);
  try {
    await updateJsonFile<object>(path, async (current) => change(parseSecrets(current, path)), {
      createFolder: false,
    });
  } catch (error) {
    if (!isMissing(error)) throw error;
    throw new Error(
      `[secrets] refusing to create unknown project directory "${slug}". Caller must resolve the slug via registry.resolveSlug() before writing.`,
    );
  }
}

/** Replaces all secrets of a project. */
export async function writeProjectSecrets(slug: string, secrets: ProjectSecrets): Promise<void> {
  await updateProjectSecrets(slug, () => secrets);
}

function secretsPath(slug: string): string {
  return join(getProjectDir(slug), "secrets.json");
}

function parseSecrets(value: object | null, path: string): ProjectSecrets {
  const parsed = projectSecretsSchema.safeParse(value ?? {});
  if (!parsed.success) throw new UnreadableFileError(path);
  return parsed.data;
}
