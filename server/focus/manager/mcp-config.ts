import { rm } from "node:fs/promises";
import { dirname } from "node:path";
import type { FocusMcpServer } from "../../../common/records/focus-session.js";
import { ensureDir, writeJsonFile } from "../../store/json-file.js";
import { getFocusMcpConfigPath } from "../../store/paths.js";

/**
 * Writes the agent's MCP servers to the session's own file and returns its path. Without servers, deletes the file and
 * returns null.
 */
export async function writeFocusMcpConfig(
  sessionId: string,
  servers: readonly FocusMcpServer[],
): Promise<string | null> {
  const path = getFocusMcpConfigPath(sessionId);
  if (servers.length === 0) {
    await rm(path, { force: true });
    return null;
  }
  await ensureDir(dirname(path));
  await writeJsonFile(path, {
    mcpServers: Object.fromEntries(servers.map((server) => [server.name, entryOf(server)])),
  });
  return path;
}

function entryOf({ transport, url = "", headers, command = "", args, env }: FocusMcpServer) {
  if (transport === "stdio") return { command, args, env };
  return { type: "http", url, ...(Object.keys(headers).length > 0 && { headers }) };
}
