import { BLUEPRINTS_SUBDIR } from "../../../common/lab/files.js";
import { BUGLOG_DIR, BUGLOG_PATHS } from "../memory/synced-paths.js";
import { SESSION_FILES } from "../session/session-files.js";
import { HALF_MADE, HOOK_FILE, shippedSkillFolders } from "./exclude.js";

const MEMORY_FOLDER = /(?:^|\/)\.skerrow(?:\/|$)/;
const OWN_FILES = [HOOK_FILE, `${HOOK_FILE}.aside`, ...BUGLOG_PATHS, `${BUGLOG_DIR}/`];
const OWN_FOLDERS = Object.values(SESSION_FILES);

/**
 * Tells the files that this program and the memory tools put into a card's folder: they are nobody's work. A skill that
 * ships with the app is named as a whole. Where git names a single file of it, the repository has a skill of its own
 * there; `isListed` says that the folder above was not looked into by git.
 */
export async function ownFileTest(): Promise<(path: string, isListed?: boolean) => boolean> {
  const skills = await shippedSkillFolders();
  return (path, isListed = false) => {
    const [top = ""] = path.split("/", 1);
    return (
      OWN_FOLDERS.some((name) => name === top) ||
      MEMORY_FOLDER.test(path) ||
      OWN_FILES.some((own) => path === own || (own.endsWith("/") && path.startsWith(own))) ||
      skills.some((skill) => (isListed ? path.startsWith(skill) : path === skill)) ||
      (path.startsWith(".claude/skills/") && path.includes(`${HALF_MADE}/`))
    );
  };
}

/** Copies of Labs are known by their folder, but only while git ignores them: a person may also commit one. */
export function isLabCopy(path: string): boolean {
  return `/${path}`.includes(`/${BLUEPRINTS_SUBDIR}/`);
}

/** Wherever they lie, nothing in them was written by anybody. */
const TOOL_FOLDERS = new Set(
  (
    "node_modules bower_components .venv venv __pycache__ .pytest_cache .mypy_cache .ruff_cache .tox .nox .eggs " +
    ".next .nuxt .output .svelte-kit .angular .astro .docusaurus .expo .vite .turbo .parcel-cache .cache .nyc_output " +
    ".gradle .terraform .dart_tool .wrangler .serverless .pnpm-store .yarn .idea .vs DerivedData Pods"
  ).split(" "),
);
/** What builds and tests write. A single ignored file in such a folder may still be a result. */
const BUILD_FOLDERS = new Set(
  "dist build target bin obj coverage vendor test-results playwright-report".split(" "),
);
const TOOL_FILES =
  /^(?:\.DS_Store|Thumbs\.db|\.eslintcache|\.stylelintcache|\.coverage|next-env\.d\.ts|.*\.(?:tsbuildinfo|py[co]|class|o|sw[op])|(?:npm|yarn)-(?:debug|error)\.log.*)$/;

/** Whether a path is one that only tools write. That of a folder ends with "/". */
export function isOfTools(path: string): boolean {
  const segments = path.split("/");
  return TOOL_FILES.test(segments.pop() ?? "") || segments.some((segment) => TOOL_FOLDERS.has(segment));
}

/** Whether tools make again what git ignores at a path. */
export function isMadeAgain(path: string): boolean {
  const folder = /([^/]+)\/$/.exec(path)?.[1];
  return isOfTools(path) || (folder !== undefined && BUILD_FOLDERS.has(folder));
}
