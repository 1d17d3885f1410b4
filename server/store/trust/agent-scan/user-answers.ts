import { realpath } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { foldersUpwards } from "../../../lib/paths-inside.js";
import { isSoundGitFolder, resolveGitEntry } from "../git-scan/git-folders.js";
import { repositoryArgs, runScanGit } from "../git-scan/run-scan-git.js";
import type { FolderTrustEntry } from "../types.js";

/**
 * Permissions for tools whose names say what they reach. Tools that accept any command, file or host aren't among them.
 */
const PLAIN_TOOL = /^(?:WebSearch|mcp__[\w-](?:(?!__)[\w-])*__[\w-]+|Skill\([\w:.-]+\))$/;
const HOST = /^WebFetch\(domain:[\w.-]+\)$/;
const FOLDER = /^Read\(\/\/+[^*/][^*]*(?:\/\*\*)?\)$/;
/** Matches "Bash(npm test)" and "Bash(npm test:*)", but neither "Bash(*)" nor "Bash(n*)". */
const COMMAND = /^Bash\([^\s*:()][^\s*:]*(?:[\s:].*)?\)$/s;

/**
 * Checks whether Claude may have stored this setting when the user answered "don't ask again". For a tool server, the
 * setting contains only the name. What the server runs is approved separately.
 */
function looksLikeAnswer({ key, value }: FolderTrustEntry): boolean {
  if (key === "enableAllProjectMcpServers" || key.startsWith("enabledMcpjsonServers: ")) return true;
  if (!key.startsWith("permissions.allow: ")) return false;
  return [PLAIN_TOOL, HOST, FOLDER, COMMAND].some((form) => form.test(value));
}

/**
 * Marks the settings in a local file that may be the user's own answers. If git tracks the file, they may come from a
 * colleague, so none are marked.
 */
export async function markAnswers(
  path: string,
  entries: readonly FolderTrustEntry[],
): Promise<FolderTrustEntry[]> {
  const isCandidate = basename(path) === "settings.local.json" && entries.some(looksLikeAnswer);
  if (!isCandidate || (await isTracked(path))) return [...entries];
  return entries.map((entry) =>
    looksLikeAnswer(entry) ? Object.freeze({ ...entry, isLikeAnswer: true }) : entry,
  );
}

/**
 * Checks whether git tracks a file of a `.claude` folder, so that a pull can bring it. Also true if git can't say. Asks
 * for the file's real path as well, because git lists nothing behind a link, and only a submodule itself knows its
 * files.
 */
export async function isTracked(path: string): Promise<boolean> {
  const [folder, realPath] = await Promise.all([realpath(dirname(dirname(path))), realpath(path)]).catch(
    () => [],
  );
  if (!folder || !realPath) return true;
  const named = join(folder, basename(dirname(path)), basename(path));
  const areTracked = await Promise.all([
    isTrackedAbove(folder, named),
    isTrackedAbove(dirname(realPath), realPath),
  ]);
  return areTracked.includes(true);
}

/**
 * Checks whether the nearest repository above a folder tracks a file. Names that repository to git, because git could
 * mistake a folder such as `.claude` for a repository, which would track nothing.
 */
async function isTrackedAbove(folder: string, path: string): Promise<boolean> {
  for (const top of foldersUpwards(folder)) {
    const git = await resolveGitEntry(top);
    if (!git || !(await isSoundGitFolder(git))) continue;
    // Ignore upper and lower case, because Claude finds the file in either on some systems.
    const name = `:(icase,literal)${relative(top, path).split(sep).join("/")}`;
    const args = [...repositoryArgs(git.gitDir, top), "ls-files", "-z", "--", name];
    const { code, stdout } = await runScanGit(top, args);
    return code !== 0 || stdout !== "";
  }
  return false;
}
