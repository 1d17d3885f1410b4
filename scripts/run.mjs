import { spawnSync } from "node:child_process";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));

/** Runs a tool in the repository and shows its output. Returns whether it succeeded. */
export function run(command, words, options = {}) {
  const result = spawnSync(command, words, { cwd: ROOT, stdio: "inherit", ...options });
  if (result.error) console.error(`${command}: ${result.error.message}`);
  return result.status === 0;
}

/** Runs a tool from the installed packages. */
export function runTool(name, words, options) {
  return run(process.execPath, [`${ROOT}/node_modules/${name}`, ...words], options);
}
