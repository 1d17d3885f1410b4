/*
 * Turns a missing or empty folder into a git repository with one commit, which holds CLAUDE.md.
 * The check for existing files must come first, because the cleanup after a failure deletes
 * whatever the folder contains.
 */
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { gitApp, gitNew } from "../../../agents/git/run-git.js";
import { isMissing } from "../../../lib/file-error.js";
import { type SiteWorkDetails, siteWorkInstructions } from "./site-work-instructions.js";

const AUTHOR = { name: "Plenara", email: "no-reply@plenara.invalid" };

/**
 * Creates a repository that only contains instructions for the agent. After a failure, removes everything that it
 * created.
 */
export async function initSiteWorkRepo(folder: string, details: SiteWorkDetails): Promise<void> {
  const before = await contentOf(folder);
  if (before?.length) throw new Error(`${folder} is not empty`);
  // Returns the topmost folder that it had to create, or undefined if all existed. For /a/b/c
  // where only /a exists, that is /a/b, so the cleanup removes b and c but keeps /a.
  const firstNew = await mkdir(folder, { recursive: true });
  try {
    await gitNew(["init", "-b", "main"], { cwd: folder, check: true });
    await writeFile(join(folder, "CLAUDE.md"), siteWorkInstructions(details));
    await gitApp(folder, ["add", "CLAUDE.md"], { check: true });
    const commit = ["-c", "commit.gpgsign=false", "commit", "-m", `Start work on ${details.name}`];
    await gitApp(folder, commit, { check: true, env: authorEnvironment() });
  } catch (error) {
    // The folder itself was there before, so only its contents are removed.
    if (firstNew === undefined) await empty(folder);
    else await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

/** Returns the names of everything in a folder. Null if the folder doesn't exist. */
async function contentOf(folder: string): Promise<string[] | null> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

async function empty(folder: string): Promise<void> {
  for (const name of await readdir(folder)) await rm(join(folder, name), { recursive: true, force: true });
}

/**
 * Git refuses to commit without an identity. These variables supply one even if the user hasn't
 * configured any, and override one that is configured.
 */
function authorEnvironment(): NodeJS.ProcessEnv {
  return {
    ...process.env,
    GIT_AUTHOR_NAME: AUTHOR.name,
    GIT_AUTHOR_EMAIL: AUTHOR.email,
    GIT_COMMITTER_NAME: AUTHOR.name,
    GIT_COMMITTER_EMAIL: AUTHOR.email,
  };
}
