/** Variables that make git work on another repository than that of its folder. */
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

/** Variables that add settings, or change the language of what git says. */
const SETTINGS_AND_LANGUAGE =
  /^(?:GIT_CONFIG|GIT_CONFIG_PARAMETERS|GIT_CONFIG_COUNT|GIT_CONFIG_KEY_.*|GIT_CONFIG_VALUE_.*|LANGUAGE|LC_ALL)$/s;

/** So that git works on the folder it is started in. */
export function withoutRepoSelectors(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return without(env, (name) => REPOSITORY_SELECTORS.has(name));
}

/** Git fetches missing objects wherever the settings say so. The second name holds for versions before the first. */
export const WITHOUT_NETWORK = { GIT_NO_LAZY_FETCH: "1", GIT_ALLOW_PROTOCOL: "none" } as const;

/**
 * For looking at a repository that nobody vouched for: only its own settings and the user's count, git changes
 * nothing, asks nothing, fetches nothing, and speaks plain English.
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

/** Names are compared in upper case, since on Windows their case does not matter. */
function without(env: NodeJS.ProcessEnv, isDropped: (name: string) => boolean): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !isDropped(name.toUpperCase())));
}
