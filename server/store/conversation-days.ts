import { join } from "node:path";
import { isObject } from "../../common/json.js";
import { claudeConfigDir } from "../lib/claude-config-dir.js";
import { readJsonFile } from "./json-file.js";

const USUAL_DAYS = 30;

/** How old Claude lets a conversation get, by its user's own settings. It deletes older ones at each start, everywhere. */
export async function conversationDays(): Promise<number> {
  const settings = await readJsonFile<unknown>(join(claudeConfigDir(), "settings.json"));
  const days = isObject(settings) ? settings.cleanupPeriodDays : undefined;
  return typeof days === "number" && days >= 0 ? days : USUAL_DAYS;
}

/**
 * Leaves out the user's settings: what they allow without a question is not meant for a stranger's words. How long their
 * conversations are kept still counts, or Claude would delete them after the usual time.
 */
export async function withoutUserSettings(): Promise<string[]> {
  const settings = { cleanupPeriodDays: await conversationDays() };
  return ["--setting-sources", "project", "--settings", JSON.stringify(settings)];
}
