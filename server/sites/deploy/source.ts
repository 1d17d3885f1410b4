import { listedRepo } from "../registry/repo-address.js";
import { siteSource } from "../registry/site-source.js";
import { dnaRepo } from "../repo/repo-name.js";
import type { RunSite } from "./machine-step.js";

/** Where a site's pages are on GitHub. */
export interface PagesSource {
  kind: "shared" | "own";
  /** "owner/name" */
  repo: string;
  /** The site's folder in the repository; "" for the whole repository. Null if the list of sites doesn't name one. */
  folder: string | null;
}

const REPO = /^[a-z\d][\w.-]*\/[a-z\d][\w.-]*$/i;
const FOLDER = /^\w[\w.-]*$/;

/** Returns where the site's pages are, or the reason why they can't be fetched. */
export function pagesSource({ repo, repoPath }: Pick<RunSite, "repo" | "repoPath">): PagesSource | string {
  const shared = dnaRepo() ?? null;
  const { kind } = siteSource({ repo, repoPath: repoPath ?? "." }, shared) ?? { kind: "shared" };
  const own = repo?.trim() ?? "";
  const name = kind === "shared" ? shared : own.includes(":") ? listedRepo(own) : own;
  if (!name) return "The site has no repository.";
  const folders = (repoPath ?? "").split("/").filter((part) => part !== "" && part !== ".");
  if (!REPO.test(name) || !folders.every((part) => FOLDER.test(part)))
    return "The site's repository setting is not valid.";
  return { kind, repo: name, folder: repoPath === null ? null : folders.join("/") };
}

/**
 * Returns the folders that may have the pages, preferred one first. Pages are in an `output` folder, or next to their
 * sources.
 */
export function pageFolders(folder: string): string[] {
  const output = folder ? `${folder}/output` : "output";
  // Never publish a whole repository, because it contains more than pages.
  return folder ? [output, folder] : [output];
}
