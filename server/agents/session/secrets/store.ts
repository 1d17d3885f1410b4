import { join } from "node:path";
import { isMissing } from "../../../lib/file-error.js";
import { readStateFile, UnreadableFileError, updateJsonFile } from "../../../store/json-file.js";
import { getProjectDir } from "../../../store/paths.js";
import { type ProjectSecrets, projectSecretsSchema } from "./records.js";

/**
 * Empty when there is no file. One that does not parse, or holds an entry that is not valid, is an
 * `UnreadableFileError`: taken for empty, it would cost the user the other entries at the next change.
 */
export async function readProjectSecrets(slug: string): Promise<ProjectSecrets> {
  const path = secretsPath(slug);
  return parseSecrets((await readStateFile(path)).value, path);
}

/** Changes the record while nobody else can. The change may run twice, so it must have no effects of its own. */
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

/** Puts a whole record in the place of the old one. */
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
