/*
 * Reads three JSON files in a folder's `.cursor` and turns them into trust entries.
 * `readCursorFolder` pairs each file with a function that picks out `Found` tuples, and `read`
 * gives these their group, source and displayed text. A missing file yields no entry, and one
 * without a JSON object yields an unreadable entry.
 */
import { join } from "node:path";
import { isObject, type JsonObject, ownEntries } from "../../../../common/json.js";
import { trustEntry } from "../entry.js";
import { counts, shownValue, valueAt } from "./agent-rules.js";
import { type AgentFindings, joinFindings, readWatchedJson, shownPath } from "./findings.js";

const GROUP = "cursor-settings";

/** Finds what Cursor would load from a folder's `.cursor`: hooks, tool servers, and what it may do without asking. */
export async function readCursorFolder(folder: string, base: string): Promise<AgentFindings> {
  const read = (name: string, judge: (settings: JsonObject) => Found[]) => {
    const path = join(folder, ".cursor", name);
    const source = shownPath(path, base);
    return readWatchedJson(path, base, GROUP, (settings) =>
      judge(settings).map(([key, value, when]) =>
        trustEntry({ group: GROUP, key, value: shownValue(value), source, when }),
      ),
    );
  };
  return joinFindings(
    await Promise.all([read("hooks.json", hooks), read("mcp.json", servers), read("cli.json", grants)]),
  );
}

type Found = [key: string, value: unknown, when: string];

function hooks(settings: JsonObject): Found[] {
  return ownEntries(settings.hooks).flatMap(([event, list]) =>
    (Array.isArray(list) ? list : [list]).filter(counts).map((hook: unknown): Found => {
      // Shows the bare command only if nothing else is set. `{command: "a.sh"}` becomes `a.sh`,
      // but with a `timeout` beside it the whole object is shown, so the extra field stays
      // visible.
      const isPlain = isObject(hook) && Object.keys(hook).length === 1 && typeof hook.command === "string";
      return [`hooks.${event}`, isPlain ? hook.command : hook, `runs on ${event} in Cursor`];
    }),
  );
}

function servers(settings: JsonObject): Found[] {
  return ownEntries(settings.mcpServers).map(([name, server]) => [
    `mcpServers.${name}`,
    server,
    "starts when Cursor starts",
  ]);
}

function grants(settings: JsonObject): Found[] {
  const allowed = valueAt(settings, "permissions.allow");
  const list = Array.isArray(allowed) ? allowed : [allowed];
  // Duplicates are removed after conversion to text, so a rule listed twice gives one entry. The
  // rule is part of the key, which keeps different rules apart.
  return [...new Set(list.filter(counts).map(shownValue))].map((rule) => [
    `permissions.allow: ${rule}`,
    rule,
    "lets Cursor do this without asking",
  ]);
}
