import { resolveInWorkspace } from "../files/workspace-path.js";
import { isManagedByGit } from "../watch/ask-git.js";
import { SearchCollector } from "./collector.js";
import { searchWithGit } from "./git-grep.js";
import { splitGlobList, withFolderContents } from "./globs.js";
import { ripgrepAvailable, searchWithRipgrep } from "./ripgrep.js";
import { SEARCH_MAX_MATCHES, type SearchEngine, type SearchOptions, type SearchResult } from "./types.js";
import { searchByWalking } from "./walk.js";

interface CallOptions {
  engine?: SearchEngine;
  maxMatches?: number;
  signal?: AbortSignal;
}

const ENGINES = { rg: searchWithRipgrep, "git-grep": searchWithGit, walk: searchByWalking };

/** Searches the files of a working folder with the fastest program available. */
export async function searchWorkspace(
  folder: string,
  options: SearchOptions,
  { engine: forced, maxMatches = SEARCH_MAX_MATCHES, signal }: CallOptions = {},
): Promise<SearchResult> {
  const { realRoot } = await resolveInWorkspace(folder, "");
  if (options.query === "") return { files: [], truncated: false, engine: forced ?? "walk" };
  const isGit = await isManagedByGit(realRoot);
  const engine = supportedEngine(forced ?? (await fastest(isGit)), options);
  const collector = new SearchCollector(maxMatches);
  const include = withFolderContents(splitGlobList(options.include));
  const exclude = withFolderContents(splitGlobList(options.exclude));
  const isCut = await ENGINES[engine]({ realRoot, options, isGit, include, exclude, signal }, collector);
  return { files: collector.files, truncated: collector.full || isCut, engine };
}

async function fastest(isGit: boolean): Promise<SearchEngine> {
  if (await ripgrepAvailable()) return "rg";
  return isGit ? "git-grep" : "walk";
}

/**
 * Falls back to our own search if `git grep` would find something else. It has another syntax for regular expressions,
 * and with our locale it can't ignore the case of letters like "Ü".
 */
function supportedEngine(engine: SearchEngine, { regex, caseSensitive, query }: SearchOptions): SearchEngine {
  const isBeyondAscii = /[^\u0000-\u007f]/.test(query);
  return engine === "git-grep" && (regex || (!caseSensitive && isBeyondAscii)) ? "walk" : engine;
}
