/*
 * Installs an agent's hooks in an existing workspace folder, hides the session files there, and
 * prints where the settings are.
 */
import { resolve } from "node:path";
import { installAgentHooks, settingsLocalPath } from "../../server/agents/agent/agent-hooks.js";
import { hideSessionFiles } from "../../server/agents/worktrees/exclude.js";
import { isFolder } from "../../server/lib/file-there.js";
import { fail, print } from "../output.js";

export async function installHooks(dir: string, options: { source: string; taskId: string }): Promise<void> {
  // Makes the path absolute, so that both messages name the full folder whatever the current one
  // is.
  const workspace = resolve(dir);
  if (!(await isFolder(workspace))) return fail(`There is no folder ${workspace}.`);
  await installAgentHooks(workspace, options);
  await hideSessionFiles(workspace);
  print(`Hooks installed in ${settingsLocalPath(workspace)}`);
}
