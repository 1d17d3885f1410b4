import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isObject, type JsonObject } from "../../../common/json.js";
import { type CommandMcpServer, cliMcpServerEntry } from "../../agents/agent/mcp-entries.js";
import { ensureMode } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage } from "../../lib/log.js";
import { type CliInvocation, cliInvocation } from "../../lib/self-invocation.js";
import { changeForeignJson } from "../../store/foreign-json.js";
import { ensureDir } from "../../store/json-file.js";
import { getBundledCursorWrapper } from "../../store/paths.js";

export interface CursorMcpResult {
  /** The names of all servers in the file. Empty if the file is damaged. */
  servers: string[];
  wrote: boolean;
  /** The reason why a damaged file was not changed. */
  skipped?: string;
}

type Entries = Record<string, CommandMcpServer>;

/** The file in which the Cursor editor looks for its user's MCP servers. */
export function cursorMcpPath(): string {
  return join(homedir(), ".cursor", "mcp.json");
}

export function cursorMcpEntries(cli: CliInvocation = cliInvocation()): Entries {
  // The memory server is started by a script, which first finds out which project the editor has open.
  const { command, args, env } = cliMcpServerEntry(cli, []);
  return {
    "plenara-docs": cliMcpServerEntry(cli, ["docs-mcp"]),
    "plenara-memory": {
      command: getBundledCursorWrapper(),
      args: [command, ...args],
      ...(env && { env }),
    },
  };
}

/**
 * Registers our MCP servers with the Cursor editor. Keeps everything else in its settings file, and doesn't change a
 * damaged file.
 */
export async function installCursorMcp({
  file = cursorMcpPath(),
  entries = cursorMcpEntries(),
}: {
  file?: string;
  entries?: Entries;
} = {}): Promise<CursorMcpResult> {
  const skipped = await findFault(file);
  if (skipped) return { servers: [], wrote: false, skipped };
  const result: CursorMcpResult = { servers: [], wrote: false };
  if (Object.keys(entries).length > 0) await ensureDir(dirname(file));
  await changeForeignJson(file, (settings) => {
    const { merged, changed } = mergeCursorMcp(settings ?? {}, entries);
    result.servers = Object.keys(merged.mcpServers);
    result.wrote = changed && result.servers.length > 0;
    return result.wrote ? `${JSON.stringify(merged, null, 2)}\n` : null;
  });
  // Make the file private, because entries may contain the user's keys.
  if (result.wrote) await ensureMode(file, 0o600);
  return result;
}

async function findFault(file: string): Promise<string | null> {
  try {
    const settings: unknown = JSON.parse(await readFile(file, "utf8"));
    const isSound = isObject(settings) && isObject(settings.mcpServers ?? {});
    return isSound ? null : `${file} is not a JSON object`;
  } catch (error) {
    return isMissing(error) ? null : `${file} could not be parsed (${errorMessage(error)})`;
  }
}

export function mergeCursorMcp(settings: JsonObject, entries: Entries) {
  const present = isObject(settings.mcpServers) ? settings.mcpServers : null;
  const isNew = ([name, entry]: [string, unknown]) =>
    !present || !Object.hasOwn(present, name) || !isDeepStrictEqual(present[name], entry);
  return {
    merged: { ...settings, mcpServers: { ...present, ...entries } },
    changed: present === null || Object.entries(entries).some(isNew),
  };
}
