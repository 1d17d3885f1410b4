/** Variables that make git use another repository than the one in its folder. */
const REPOSITORY_SELECTORS = new Set([
  "GIT_DIR",
  "GIT_WORK_TREE",
  "GIT_INDEX_FILE",
  "GIT_OBJECT_DIRECTORY",
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
  "GIT_COMMON_DIR",
  "GIT_NAMESPACE",
  "GIT_CEILING_DIRECTORIES",
  "GIT_DISCOVERY_ACROSS_FILESYSTEM",
]);

/** Variables that add settings, or change the language of git's messages. */
const SETTINGS_AND_LANGUAGE =
  /^(?:GIT_CONFIG|GIT_CONFIG_PARAMETERS|GIT_CONFIG_COUNT|GIT_CONFIG_KEY_.*|GIT_CONFIG_VALUE_.*|LANGUAGE|LC_ALL)$/s;

/** Returns an environment in which git uses the repository of the folder that it is started in. */
export function withoutRepoSelectors(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return without(env, (name) => REPOSITORY_SELECTORS.has(name));
}

/**
 * Keeps git from fetching missing objects from wherever the repository's settings say. The second variable is for older
 * versions of git, which don't know the first.
 */
export const WITHOUT_NETWORK = { GIT_NO_LAZY_FETCH: "1", GIT_ALLOW_PROTOCOL: "none" } as const;

/**
 * Returns the environment for inspecting a repository that the user hasn't approved. Only the repository's and the
 * user's own settings apply, and git changes nothing, asks nothing, fetches nothing and prints plain English.
 */
export function inspectionEnvironment(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return {
    ...without(withoutRepoSelectors(env), (name) => SETTINGS_AND_LANGUAGE.test(name)),
    LC_ALL: "C",
    GIT_OPTIONAL_LOCKS: "0",
    GIT_TERMINAL_PROMPT: "0",
    ...WITHOUT_NETWORK,
  };
}

/** Compares names in upper case, because their case doesn't matter on Windows. */
function without(env: NodeJS.ProcessEnv, isDropped: (name: string) => boolean): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !isDropped(name.toUpperCase())));
}
