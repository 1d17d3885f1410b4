import type { SessionRecord } from "../common/records/session.js";
import { damagedProjects } from "../server/store/projects/project-metas.js";
import { ProjectRegistry } from "../server/store/projects/project-registry.js";
import { SessionManager } from "../server/store/sessions/session-manager.js";
import { fail } from "./output.js";

export interface ProjectSessions {
  name: string;
  repoPath: string;
  /** Null if the sessions can't be read. The reason has been printed then. */
  sessions: SessionRecord[] | null;
}

/** Returns the projects in the order of the project list, followed by the damaged ones. */
export async function readProjectSessions(): Promise<ProjectSessions[]> {
  // Don't open the whole context, because loading it would take longer than these commands themselves.
  const projects = await new ProjectRegistry().listWithSlugs();
  const damaged = (await damagedProjects()).map(({ slug, sentence }) => {
    fail(sentence);
    return { name: slug, repoPath: "", sessions: null };
  });
  const readable = await Promise.all(
    projects.map(async ({ slug, name, repoPath }) => {
      try {
        const sessions = await new SessionManager(slug).list();
        return { name, repoPath, sessions: Object.values(sessions) };
      } catch (error) {
        fail(error);
        return { name, repoPath, sessions: null };
      }
    }),
  );
  return [...readable, ...damaged];
}
