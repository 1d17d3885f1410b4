import { resolve } from "node:path";
import { installAgentHooks } from "../../server/agents/agent/agent-hooks.js";
import { print } from "../output.js";

export async function installHooks(dir: string, options: { source: string; taskId: string }): Promise<void> {
  await installAgentHooks(resolve(dir), options);
  print(`Hooks installed in ${dir}/.claude/settings.local.json`);
}
