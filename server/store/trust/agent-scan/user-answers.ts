import { basename, dirname } from "node:path";
import { runScanGit } from "../git-scan/run-scan-git.js";
import type { FolderTrustEntry } from "../types.js";

/** Tools that say themselves where they reach; those that take any command, file or host are not among them. */
const PLAIN_TOOL = /^(?:WebSearch|mcp__[\w-]+?__[\w-]+|Skill\([\w:.-]+\))$/;
const HOST = /^WebFetch\(domain:[\w.-]+\)$/;
const FOLDER = /^Read\(\/\/[^*]*[^*/][^*]*(?:\/\*\*)?\)$/;
/** "Bash(npm test)" and "Bash(npm test:*)", but neither "Bash(*)" nor "Bash(n*)". */
const COMMAND = /^Bash\([^\s*:()][^\s*:]*(?:[\s:].*)?\)$/s;

/**
 * Whether Claude may have noted this finding when its user answered "don't ask again". Of tool servers it is the name
 * alone that stands here; what they run is asked about where it is written.
 */
function looksLikeAnswer({ key, value }: FolderTrustEntry): boolean {
  if (key === "enableAllProjectMcpServers" || key.startsWith("enabledMcpjsonServers: ")) return true;
  if (!key.startsWith("permissions.allow: ")) return false;
  return [PLAIN_TOOL, HOST, FOLDER, COMMAND].some((form) => form.test(value));
}

/** Marks the findings of a local settings file that can be its user's own answers: git doesn't bring the file. */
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

/** True as well when git can't say. */
async function isTracked(path: string): Promise<boolean> {
  const args = ["--literal-pathspecs", "ls-files", "-z", "--", basename(path)];
  const { code, stdout, stderr } = await runScanGit(dirname(path), args);
  if (code === 0) return stdout !== "";
  return !stderr.includes("not a git repository (or any");
}
