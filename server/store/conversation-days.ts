import { join } from "node:path";
import { isObject } from "../../common/json.js";
import { claudeConfigDir } from "../lib/claude-config-dir.js";
import { readJsonFile } from "./json-file.js";

const USUAL_DAYS = 30;

/**
 * Returns how many days Claude keeps conversations, by the user's own settings. At each start, Claude deletes older
 * ones in all folders.
 */
export async function conversationDays(): Promise<number> {
  const settings = await readJsonFile<unknown>(join(claudeConfigDir(), "settings.json"));
  const days = isObject(settings) ? settings.cleanupPeriodDays : undefined;
  return typeof days === "number" && days >= 0 ? days : USUAL_DAYS;
}

/**
 * Returns options with which Claude ignores the user's settings, because what they allow without asking must not apply
 * to texts from outside. Only keeps the time after which Claude deletes conversations. Otherwise it would delete all of
 * the user's conversations after the default time.
 */
export async function withoutUserSettings(): Promise<string[]> {
  const settings = { cleanupPeriodDays: await conversationDays() };
  return ["--setting-sources", "project", "--settings", JSON.stringify(settings)];
}
