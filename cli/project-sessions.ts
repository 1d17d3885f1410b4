import type { SessionRecord } from "../common/records/session.js";
import { SessionManager } from "../server/store/sessions/session-manager.js";
import { openContext } from "./open-context.js";
import { fail } from "./output.js";

export interface ProjectSessions {
  name: string;
  repoPath: string;
  /** Null when they can't be read, which the user has been told then. */
  sessions: SessionRecord[] | null;
}

/** In the order of the project list. One damaged file does not hide the other projects. */
export async function readProjectSessions(): Promise<ProjectSessions[]> {
  const { registry } = await openContext();
  const projects = await registry.listWithSlugs();
  return Promise.all(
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
}
