import { listedRepo } from "../registry/repo-address.js";
import { siteSource } from "../registry/site-source.js";
import { dnaRepo } from "../repo/repo-name.js";
import type { RunSite } from "./machine-step.js";

/** Where on GitHub a site's pages are kept. */
export interface PagesSource {
  kind: "shared" | "own";
  /** "owner/name" */
  repo: string;
  /** The site's folder in it, "" for the whole repository; null where the list names none. */
  folder: string | null;
}

const REPO = /^[a-z\d][\w.-]*\/[a-z\d][\w.-]*$/i;
const FOLDER = /^\w[\w.-]*$/;

/** Gives a sentence where the list of sites has nothing that could be fetched. */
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

/** In this order: pages lie in a folder of their own, or beside what they are made of. */
export function pageFolders(folder: string): string[] {
  const output = folder ? `${folder}/output` : "output";
  // All of a repository is never published: it holds more than pages.
  return folder ? [output, folder] : [output];
}
