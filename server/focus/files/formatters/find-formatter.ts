import { delimiter, dirname, extname, isAbsolute, join } from "node:path";
import { isObject, parseJson } from "../../../../common/json.js";
import { isExecutable, targetExists } from "../../../lib/file-there.js";
import { isInside } from "../../../lib/paths-inside.js";
import { isRegular, readRegularFile } from "../../../store/trust/regular-file.js";

/** The formatter that the file's project uses. */
export interface FormatterSpec {
  name: string;
  /** Whether the program is in the working folder. Such a program only runs after the user has allowed it. */
  local: boolean;
  /** The folder in which the formatter runs. Its configuration selected the formatter. */
  cwd: string;
  /** "stdin": the program reads the text and prints the formatted text. "file": it rewrites the saved file. */
  mode: "stdin" | "file";
  command: string;
  args: string[];
}

interface Search {
  root: string;
  /** The folder whose configuration is being checked. */
  folder: string;
  file: string;
}

/**
 * Returns the formatter that a folder's configuration selects. Null if that isn't installed, undefined if the folder
 * selects none.
 */
type Detector = (search: Search) => Promise<FormatterSpec | null | undefined>;

const isWindows = process.platform === "win32";
const PRETTIER_FILES = [
  ".prettierrc",
  ...["json", "json5", "yaml", "yml", "toml", "js", "cjs", "mjs"].map((ending) => `.prettierrc.${ending}`),
  ...["js", "cjs", "mjs", "ts"].map((ending) => `prettier.config.${ending}`),
];

const SCRIPTS = [".js", ".jsx", ".mjs", ".cjs", ".ts", ".tsx", ".mts", ".cts", ".css", ".json", ".jsonc"];
const DETECTORS: ReadonlyMap<string, Detector> = new Map([
  ...SCRIPTS.map((type): [string, Detector] => [type, detectForScripts]),
  [".md", detectPrettier],
  [".php", detectForPhp],
  [".py", detectForPython],
  [".go", detectForGo],
]);

/**
 * Finds the formatter for a file. The nearest folder with a formatter's configuration decides. Null if there is none,
 * or if the formatter isn't installed. `root` must be the real path of the working folder, and `path` is relative to
 * it.
 */
export async function findFormatter(root: string, path: string): Promise<FormatterSpec | null> {
  const file = join(root, path);
  const detect = DETECTORS.get(extname(file).toLowerCase());
  if (!detect) return null;
  for (const folder of foldersUpTo(root, dirname(file))) {
    const found = await detect({ root, folder, file });
    if (found !== undefined) return found;
  }
  return null;
}

function foldersUpTo(root: string, folder: string): string[] {
  const folders: string[] = [];
  for (let current = folder; isInside(current, root); current = dirname(current)) {
    folders.push(current);
    if (current === root || current === dirname(current)) break;
  }
  return folders;
}

async function detectForScripts(search: Search) {
  const texts = await Promise.all(["biome.json", "biome.jsonc"].map((name) => textOf(search.folder, name)));
  const settings = texts.find((text) => text !== null) ?? null;
  if (settings === null) return detectPrettier(search);
  if (!isBiomeOn(settings)) return undefined;
  const args = ["format", `--stdin-file-path=${search.file}`];
  return local(search, "node_modules/.bin/biome", { name: "Biome", mode: "stdin", args });
}

/** Whether Biome's formatter is enabled. That is the default, also if the settings can't be parsed. */
function isBiomeOn(settings: string): boolean {
  const withoutComments = () => withoutBlocks(settings).replace(/^[ \t]*\/\/.*$/gm, "");
  // First parse the text with its comments, because globs such as "src/**" can look like comments and would be damaged.
  const value = parseJson(settings) ?? parseJson(withoutComments());
  const formatter = isObject(value) ? value.formatter : undefined;
  return !(isObject(formatter) && formatter.enabled === false);
}

/** Removes block comments. Doesn't use a regular expression, because a malicious file could make that run forever. */
function withoutBlocks(text: string): string {
  const [first = "", ...others] = text.split("/*");
  return others.reduce((kept, piece) => {
    const end = piece.indexOf("*/");
    return end < 0 ? kept : kept + piece.slice(end + 2);
  }, first);
}

async function detectPrettier(search: Search) {
  const isConfigured = (await hasAny(search.folder, PRETTIER_FILES)) || (await hasPrettierKey(search.folder));
  if (!isConfigured) return undefined;
  const args = ["--stdin-filepath", search.file];
  return local(search, "node_modules/.bin/prettier", { name: "Prettier", mode: "stdin", args });
}

async function hasPrettierKey(folder: string): Promise<boolean> {
  const manifest = parseJson((await textOf(folder, "package.json")) ?? "");
  return isObject(manifest) && Object.hasOwn(manifest, "prettier");
}

async function detectForPhp(search: Search) {
  const { folder } = search;
  const usesPint =
    (await hasAny(folder, ["pint.json"])) ||
    (await textOf(folder, "composer.json"))?.includes('"laravel/pint"') === true;
  if (usesPint) return local(search, "vendor/bin/pint", { name: "Pint", mode: "file", args: [] });
  if (!(await hasAny(folder, [".php-cs-fixer.php", ".php-cs-fixer.dist.php"]))) return undefined;
  const args = ["fix", "--quiet"];
  return local(search, "vendor/bin/php-cs-fixer", { name: "PHP-CS-Fixer", mode: "file", args });
}

async function detectForPython(search: Search) {
  const { folder, file } = search;
  const project = (await textOf(folder, "pyproject.toml")) ?? "";
  if (project.includes("[tool.ruff") || (await hasAny(folder, ["ruff.toml", ".ruff.toml"]))) {
    const args = ["format", "--stdin-filename", file, "-"];
    return pythonTool(search, "ruff", { name: "Ruff", mode: "stdin", args });
  }
  if (!project.includes("[tool.black]")) return undefined;
  return pythonTool(search, "black", {
    name: "Black",
    mode: "stdin",
    args: ["-q", "--stdin-filename", file, "-"],
  });
}

async function detectForGo(search: Search) {
  if (!(await hasAny(search.folder, ["go.mod"]))) return undefined;
  return installed(search, "gofmt", { name: "gofmt", mode: "stdin", args: [] });
}

type Chosen = Pick<FormatterSpec, "name" | "mode" | "args">;

async function pythonTool(search: Search, tool: string, chosen: Chosen): Promise<FormatterSpec | null> {
  const bin = isWindows ? "Scripts" : "bin";
  for (const environment of [".venv", "venv"]) {
    const found = await local(search, `${environment}/${bin}/${tool}`, chosen);
    if (found) return found;
  }
  return installed(search, tool, chosen);
}

/** Finds the project's own copy of a program, in a folder or in the nearest folder above it. Null if there is none. */
async function local(
  { root, folder }: Search,
  binary: string,
  chosen: Chosen,
): Promise<FormatterSpec | null> {
  const endings = isWindows ? [".cmd", ".exe", ".bat", ""] : [""];
  for (const current of foldersUpTo(root, folder)) {
    const command = await firstProgram(endings.map((ending) => join(current, binary) + ending));
    if (command) return { ...chosen, local: true, cwd: folder, command };
  }
  return null;
}

/**
 * Finds a program on the search path. Null if it isn't there. The search path may include the working folder, whose
 * programs the user must allow first.
 */
async function installed(
  { root, folder }: Search,
  tool: string,
  chosen: Chosen,
): Promise<FormatterSpec | null> {
  const names = isWindows ? [`${tool}.exe`, `${tool}.cmd`] : [tool];
  const folders = (process.env.PATH ?? "").split(delimiter).filter(isAbsolute);
  const command = await firstProgram(folders.flatMap((current) => names.map((name) => join(current, name))));
  return command ? { ...chosen, local: isInside(command, root), cwd: folder, command } : null;
}

async function firstProgram(paths: readonly string[]): Promise<string | null> {
  for (const path of paths) if ((await isExecutable(path)) && (await isRegular(path))) return path;
  return null;
}

async function hasAny(folder: string, names: readonly string[]): Promise<boolean> {
  return (await Promise.all(names.map((name) => targetExists(join(folder, name))))).includes(true);
}

function textOf(folder: string, name: string): Promise<string | null> {
  return readRegularFile(join(folder, name)).then(String, () => null);
}
