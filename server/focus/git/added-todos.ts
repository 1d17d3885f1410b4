import { realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { comparePaths } from "../../../common/focus/compare-paths.js";
import { gitRead } from "../../agents/git/run-git.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { GitInputError } from "../errors.js";
import { isBinary, readRegular } from "../files/read-file.js";
import { objectNamed } from "./ask-git.js";
import { readPatch } from "./patch-lines.js";
import { repoLocation } from "./repo-location.js";

export interface AddedTodo {
  path: string;
  line: number;
  text: string;
  tag: "TODO" | "FIXME" | "XXX" | "HACK";
}

const MAX_TODOS = 500;
const MAX_CHARACTERS = 300;
const EMPTY_TREE = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";
const LIMIT = { timeoutMs: 15_000, check: true };
/**
 * The output is parsed, so these options shield its form from the user's git settings.
 * `--relative` limits it to the folder and makes paths relative to it, and `-U0` leaves out
 * unchanged lines.
 */
const DIFF = [
  ...["diff", "--no-ext-diff", "--no-textconv", "--no-color", "--relative", "-U0"],
  ...["--src-prefix=a/", "--dst-prefix=b/"],
  // Skips files in which no marker was added or removed.
  "-GTODO|FIXME|XXX|HACK",
];

interface Seen {
  signature: string;
  todos: AddedTodo[];
}

/** The TODO markers in the untracked files of each folder, from the last time when these files were read. */
const seenFiles = new Map<string, ReadonlyMap<string, Seen>>();
const MAX_FOLDERS = 20;

/** Lists the TODO markers that were added since the last commit. */
export async function listAddedTodos(folder: string): Promise<AddedTodo[]> {
  const root = await realpath(folder);
  if (!(await repoLocation(root))) throw new GitInputError("This folder is not a Git repository.");
  // Before the first commit this is null. The diff then starts from the empty tree, so each line
  // of a file in the index counts as added.
  const head = await objectNamed(root, "HEAD");
  const [diff, untracked] = await Promise.all([
    gitRead(root, [...DIFF, head ?? EMPTY_TREE, "--"], LIMIT),
    gitRead(root, ["ls-files", "--others", "--exclude-standard", "-z"], LIMIT),
  ]);
  const todos = todosOfDiff(diff.stdout);
  const paths = untracked.stdout.split("\0").filter(Boolean);
  todos.push(...(await todosOfUntracked(root, paths)));
  // The cut comes before the sort, so markers from the diff take their places first: with 450 of
  // them and 100 from untracked files, 50 of the latter remain.
  return todos.slice(0, MAX_TODOS).sort((a, b) => comparePaths(a.path, b.path) || a.line - b.line);
}

export function todosOfDiff(diff: string): AddedTodo[] {
  const todos: AddedTodo[] = [];
  readPatch(diff, ({ path, line, isAdded, text }) => {
    if (isAdded) todos.push(...todoOf(path, line, text));
  });
  return todos;
}

function todoOf(path: string, line: number, text: string): AddedTodo[] {
  const tag = /\b(TODO|FIXME|XXX|HACK)\b/.exec(text)?.[1] as AddedTodo["tag"] | undefined;
  return tag ? [{ path, line, text: text.trim().slice(0, MAX_CHARACTERS), tag }] : [];
}

/**
 * Returns the TODO markers in untracked files. Doesn't read unchanged files again, because the page polls this every
 * few seconds.
 */
async function todosOfUntracked(root: string, paths: readonly string[]): Promise<AddedTodo[]> {
  const before = seenFiles.get(root);
  const found = await mapInParallel(paths, FILES_AT_ONCE, async (path): Promise<[string, Seen] | null> => {
    const file = join(root, path);
    const stats = await stat(file, { bigint: true }).catch(() => null);
    if (!stats) return null;
    // With `bigint`, the time has full nanosecond precision. The inode also reveals another file
    // that was moved to the same path.
    const signature = `${stats.mtimeNs}:${stats.size}:${stats.ino}`;
    const seen = before?.get(path);
    if (seen?.signature === signature) return [path, seen];
    return [path, { signature, todos: await todosOfFile(file, path) }];
  });
  const now = new Map(found.filter((entry) => entry !== null));
  // Deleting before setting moves the folder to the end of the map's order, so the first key is
  // the folder that was asked about least recently.
  seenFiles.delete(root);
  seenFiles.set(root, now);
  if (seenFiles.size > MAX_FOLDERS) seenFiles.delete([...seenFiles.keys()][0] ?? "");
  return [...now.values()].flatMap(({ todos }) => todos);
}

async function todosOfFile(file: string, path: string): Promise<AddedTodo[]> {
  const read = await readRegular(file).catch(() => null);
  if (!read || !("bytes" in read) || isBinary(read.bytes)) return [];
  const text = read.bytes.toString("utf8");
  // Most files have no marker, so don't split them into lines.
  if (!/TODO|FIXME|XXX|HACK/.test(text)) return [];
  return text.split("\n").flatMap((line, index) => todoOf(path, index + 1, line));
}
