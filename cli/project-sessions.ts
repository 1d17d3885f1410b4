import type { SessionRecord } from "../common/records/session.js";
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
  const context = await openContext();
  const projects = await context.registry.listWithSlugs();
  return Promise.all(
    projects.map(async ({ slug, name, repoPath }) => {
      try {
        const store = await context.getSessionManager(slug);
        return { name, repoPath, sessions: Object.values(await store.list()) };
      } catch (error) {
        fail(error);
        return { name, repoPath, sessions: null };
      }
    }),
  );
}
