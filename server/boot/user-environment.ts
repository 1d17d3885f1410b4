import { delimiter, sep } from "node:path";

/** What npm tells the script that it runs. Settings of the user's own (npm_config_…) look the same, so they stay. */
const FROM_NPM = /^(?:npm_(?:lifecycle_|package_|command$|execpath$|node_execpath$)|INIT_CWD$)/;
const NPM_FOLDERS = [`${sep}node_modules${sep}.bin`, `${sep}node-gyp-bin`];

/**
 * Takes back what `npm start` added for this program alone. Agents, shells and the dev servers of projects inherit the
 * environment, and would find our tools before their own.
 */
export function leaveNpmEnvironment(env: NodeJS.ProcessEnv = process.env): void {
  if (env.npm_lifecycle_event === undefined) return;
  for (const name of Object.keys(env)) if (FROM_NPM.test(name)) delete env[name];
  const folders = env.PATH?.split(delimiter) ?? [];
  env.PATH = folders.filter((folder) => !NPM_FOLDERS.some((end) => folder.endsWith(end))).join(delimiter);
}
