/*
 * Keeps the user's update preferences in a JSON file. Reading and writing both go through one
 * schema, which replaces a missing or invalid field by its default and leaves the others as they
 * are.
 */
import { z } from "zod";
import { readJsonFile, updateJsonFile } from "../../../store/json-file.js";
import { getClaudeUpdatePrefsPath } from "../../../store/paths.js";
import { INSTALL_METHODS } from "./install-method.js";

export const installMethodOverrideSchema = z.enum(["auto", ...INSTALL_METHODS]);

const prefsSchema = z.object({
  installMethodOverride: installMethodOverrideSchema.catch("auto"),
  autoCheckEnabled: z.boolean().catch(true),
  /** The version that the user doesn't want to be notified about. */
  dismissedVersion: z.string().nullable().catch(null),
});
export type ClaudeUpdatePrefs = z.infer<typeof prefsSchema>;

export async function readPrefs(): Promise<ClaudeUpdatePrefs> {
  // Without stored preferences the schema fills in all the defaults.
  return prefsSchema.parse((await readJsonFile(getClaudeUpdatePrefsPath())) ?? {});
}

export async function writePrefs(changes: Partial<ClaudeUpdatePrefs>): Promise<ClaudeUpdatePrefs> {
  // An undefined value would hide the stored one, and the schema would then replace it by the
  // default: autoCheckEnabled would go from false back to true. Null has to pass, because it
  // clears dismissedVersion.
  const given = Object.entries(changes).filter(([, value]) => value !== undefined);
  const { value } = await updateJsonFile<object>(getClaudeUpdatePrefsPath(), (current) =>
    prefsSchema.parse({ ...current, ...Object.fromEntries(given) }),
  );
  return prefsSchema.parse(value);
}
