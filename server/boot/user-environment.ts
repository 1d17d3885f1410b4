import { delimiter, sep } from "node:path";

/**
 * Variables that npm sets for a script that it runs. `npm_config_…` may also be the user's own settings, so those stay.
 */
const FROM_NPM = /^(?:npm_(?:lifecycle_|package_|command$|execpath$|node_execpath$)|INIT_CWD$)/;
const NPM_FOLDERS = [`${sep}node_modules${sep}.bin`, `${sep}node-gyp-bin`];

/**
 * Removes what `npm start` added to the environment for this program. Agents, shells and the projects' dev servers
 * inherit the environment, and would find our tools before their own.
 */
export function leaveNpmEnvironment(env: NodeJS.ProcessEnv = process.env): void {
  if (env.npm_lifecycle_event === undefined) return;
  for (const name of Object.keys(env)) if (FROM_NPM.test(name)) delete env[name];
  const folders = env.PATH?.split(delimiter) ?? [];
  env.PATH = folders.filter((folder) => !NPM_FOLDERS.some((end) => folder.endsWith(end))).join(delimiter);
}
