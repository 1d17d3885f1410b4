import type { SessionRecord } from "../../common/records/session.js";
import type { ServerContext } from "../api/context.js";
import type { ProjectWithSlug } from "../store/projects/project-registry.js";

/**
 * Finds a card's session and project by the card's id alone. Null if no project has a session for it. Throws if a
 * project can't be read and no other project has one.
 */
export async function findSession(
  { registry, getSessionManager }: Pick<ServerContext, "registry" | "getSessionManager">,
  taskId: string,
): Promise<{ project: ProjectWithSlug; session: Readonly<SessionRecord> } | null> {
  const failures: unknown[] = [];
  for (const project of await registry.listWithSlugs()) {
    try {
      const session = await (await getSessionManager(project.slug)).get(taskId);
      if (session) return { project, session };
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return null;
}
