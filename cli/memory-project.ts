import { errorMessage } from "../server/lib/log.js";
import { ProjectRegistry } from "../server/store/projects/project-registry.js";
import { projectsOfFolder } from "./find-project.js";
import { fail, printError } from "./output.js";

interface Options {
  slug?: string;
  /** For an editor, which knows its folder and no project. */
  folder?: string;
}

/** Whose memory an agent gets; null when it gets none, which standard error has been told then. */
export async function memoryProject({ slug, folder }: Options): Promise<string | null> {
  if (slug) return slug;
  if (!folder) {
    fail("Usage: plenara memory-mcp --slug <slug>, or --folder <path>");
    return null;
  }
  try {
    const [project, ...others] = await projectsOfFolder(folder, await new ProjectRegistry().listWithSlugs());
    // One client's memory must never answer for another's, so a doubtful folder has none.
    if (project?.cloudSynced && others.length === 0) return project.slug;
  } catch (error) {
    printError(`memory-mcp: ${errorMessage(error)}`);
  }
  printError(`memory-mcp: no project of the team owns ${folder}; exiting.`);
  return null;
}
