/*
 * Installs the MCP servers in Cursor's config file and lists them. If the installer skipped the
 * file, the reason is reported as a failure.
 */
import { cursorMcpPath, installCursorMcp } from "../../server/boot/jobs/cursor-mcp.js";
import { fail, oneLine, print } from "../output.js";

export async function installForCursor(): Promise<void> {
  const path = cursorMcpPath();
  const { servers, wrote, skipped } = await installCursorMcp();
  if (skipped !== undefined) return fail(`Left ${path} alone: ${skipped}`);
  print(`${wrote ? "Updated" : "Already current:"} ${path}`);
  for (const name of servers) print(oneLine(`  ${name}`));
}
