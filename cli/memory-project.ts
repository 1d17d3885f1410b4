import { errorMessage } from "../server/lib/log.js";
import { ProjectRegistry } from "../server/store/projects/project-registry.js";
import { projectsOfFolder } from "./find-project.js";
import { fail, printError } from "./output.js";

interface Options {
  slug?: string;
  /** Sent by editors, which know their folder but not the project. */
  folder?: string;
}

/** Returns the project whose memory an agent gets. Null if there is none, and the reason has been printed then. */
export async function memoryProject({ slug, folder }: Options): Promise<string | null> {
  if (slug) return slug;
  if (!folder) {
    fail("Usage: plenara memory-mcp --slug <slug>, or --folder <path>");
    return null;
  }
  try {
    const [project, ...others] = await projectsOfFolder(folder, await new ProjectRegistry().listWithSlugs());
    // An agent must never get another client's memory, so an ambiguous folder gets none.
    if (project?.cloudSynced && others.length === 0) return project.slug;
  } catch (error) {
    printError(`memory-mcp: ${errorMessage(error)}`);
  }
  printError(`memory-mcp: no project of the team owns ${folder}; exiting.`);
  return null;
}
