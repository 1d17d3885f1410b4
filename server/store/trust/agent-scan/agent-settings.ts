import { join } from "node:path";
import { isObject, type JsonObject, ownEntries } from "../../../../common/json.js";
import { conversationDays } from "../../conversation-days.js";
import { trustEntry } from "../entry.js";
import type { FolderTrustEntry } from "../types.js";
import {
  counts,
  PERMISSION_KEYS,
  PROGRAM_KEYS,
  PROTECTION_KEYS,
  shownValue,
  valueAt,
} from "./agent-rules.js";
import { type AgentFindings, readWatchedJson, shownPath } from "./findings.js";
import { markAnswers } from "./user-answers.js";

const WHEN_GRANTED = "lets Claude do this without asking";
const WHEN_LOOSENED = "lets Claude do more without asking";
const WHEN_UNPROTECTED = "switches off a protection of Claude";

/**
 * Reads one settings file of the agent. Hooks that `isAppHook` recognises are Plenara's own. Plenara writes them only
 * into the local file, so in other files they are reported like any other hook.
 */
export async function readSettingsFile(
  path: string,
  base: string,
  isAppHook: (command: string) => boolean,
): Promise<AgentFindings> {
  const source = shownPath(path, base);
  const ownHooks = path.endsWith("settings.local.json") ? isAppHook : () => false;
  const days = await conversationDays();
  const { entries, watched } = await readWatchedJson(path, base, "claude-settings", (settings) => [
    ...hookEntries(settings, source, ownHooks),
    ...settingEntries(settings, source),
    ...deletionEntries(settings, source, days),
  ]);
  return { entries: await markAnswers(path, entries), watched };
}

/** Finds the tool servers that a folder's `.mcp.json` would start. */
export function readMcpFile(folder: string, base: string): Promise<AgentFindings> {
  const path = join(folder, ".mcp.json");
  const source = shownPath(path, base);
  return readWatchedJson(path, base, "mcp-servers", (settings) => {
    return ownEntries(valueAt(settings, "mcpServers")).map(([name, server]) =>
      trustEntry({
        group: "mcp-servers",
        key: `mcpServers.${name}`,
        value: JSON.stringify(server),
        source,
        when: "starts when Claude starts",
      }),
    );
  });
}

function hookEntries(
  settings: JsonObject,
  source: string,
  isOwnHook: (command: string) => boolean,
): FolderTrustEntry[] {
  const entry = (key: string, value: unknown, when: string) =>
    trustEntry({ group: "claude-settings", key, value: shownValue(value), source, when });
  const hooks = valueAt(settings, "hooks");
  if (!isObject(hooks)) return counts(hooks) ? [entry("hooks", hooks, "runs on Claude events")] : [];

  return Object.entries(hooks).flatMap(([event, groups]) => {
    const when = `runs on ${event}`;
    if (!Array.isArray(groups)) return counts(groups) ? [entry(`hooks.${event}`, groups, when)] : [];
    return groups.flatMap((group: unknown) => {
      const matcher = isObject(group) ? group.matcher : undefined;
      const key = typeof matcher === "string" && matcher ? `hooks.${event} (${matcher})` : `hooks.${event}`;
      if (!isObject(group) || !Array.isArray(group.hooks)) return [entry(key, group, when)];
      return group.hooks
        .filter((hook: unknown) => !isOwn(hook, isOwnHook))
        .map((hook: unknown) => entry(key, commandOf(hook) ?? hook, when));
    });
  });
}

/**
 * Returns the command that a hook runs. Null for a hook of another type, because that doesn't run its `command`. The
 * user then sees the whole hook instead.
 */
function commandOf(hook: unknown): string | null {
  if (!isObject(hook) || typeof hook.command !== "string") return null;
  return hook.type === undefined || hook.type === "command" ? hook.command : null;
}

/** Checks whether a hook is exactly as Plenara writes it, because one more key could change what it does. */
function isOwn(hook: unknown, isOwnHook: (command: string) => boolean): boolean {
  if (!isObject(hook) || hook.type !== "command" || Object.keys(hook).length !== 2) return false;
  return typeof hook.command === "string" && isOwnHook(hook.command);
}

/**
 * Reports a setting that makes Claude delete conversations earlier. Claude uses the setting of the folder in which it
 * starts, but deletes in all projects.
 */
function deletionEntries(settings: JsonObject, source: string, usersDays: number): FolderTrustEntry[] {
  const key = "cleanupPeriodDays";
  const value = valueAt(settings, key);
  const days = Number(value);
  if (!counts(value) || !(days < usersDays || days <= 0)) return [];
  const when =
    days > 0
      ? `Claude deletes conversations of all your projects after ${days} ${days === 1 ? "day" : "days"}`
      : "Claude deletes the conversations of all your projects";
  return [trustEntry({ group: "claude-settings", key, value: shownValue(value), source, when })];
}

function settingEntries(settings: JsonObject, source: string): FolderTrustEntry[] {
  const entry = (key: string, value: unknown, when: string) =>
    trustEntry({ group: "claude-settings", key, value: shownValue(value), source, when });
  const programs = PROGRAM_KEYS.map((key) => ({ key, value: valueAt(settings, key) }))
    .filter(({ value }) => counts(value))
    .map(({ key, value }) => entry(key, value, "runs when Claude starts or uses it"));
  const permissions = PERMISSION_KEYS.flatMap((key) => {
    const value = valueAt(settings, key);
    if (!counts(value)) return [];
    const when = key === "permissions.allow" ? WHEN_GRANTED : WHEN_LOOSENED;
    if (!Array.isArray(value)) return [entry(key, value, when)];
    return [...new Set(value.map(shownValue))].map((item) => entry(`${key}: ${item}`, item, when));
  });
  const protections = PROTECTION_KEYS.filter((key) => valueAt(settings, key) === false).map((key) =>
    entry(key, "false", WHEN_UNPROTECTED),
  );
  return [...programs, ...permissions, ...protections];
}
