import type { SessionRecord } from "../common/records/session.js";
import { damagedProjects } from "../server/store/projects/project-metas.js";
import { ProjectRegistry } from "../server/store/projects/project-registry.js";
import { SessionManager } from "../server/store/sessions/session-manager.js";
import { fail } from "./output.js";

export interface ProjectSessions {
  name: string;
  repoPath: string;
  /** Null when they can't be read, which the user has been told then. */
  sessions: SessionRecord[] | null;
}

/** In the order of the project list. One damaged file does not hide the other projects. */
export async function readProjectSessions(): Promise<ProjectSessions[]> {
  // Without the rest of the context, which takes longer to load than these commands need to answer.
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
