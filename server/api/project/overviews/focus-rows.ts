import type { FocusSession } from "../../../../common/records/focus-session.js";
import { focusSessionProject } from "../../../focus/focus-session-project.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import type { ServerContext } from "../../context.js";
import type { ActiveSessionSummary } from "./active-sessions.js";

/** The sessions in Focus that run, and the cards that they work on as "<project id>:<card id>". */
export async function runningFocusSessions(
  ctx: ServerContext,
  projects: readonly ProjectWithSlug[],
): Promise<{ rows: ActiveSessionSummary[]; cardKeys: Set<string> }> {
  const [store, manager, workspace] = await Promise.all([
    ctx.getFocusStore(),
    ctx.getFocusManager(),
    ctx.getFocusWorkspace(),
  ]);
  const running = (await store.list())
    .filter((session) => !session.isTemplate && manager.isRunning(session))
    .map((session) => withProjectId(session, projects));
  const rows = running.map(async (session): Promise<ActiveSessionSummary> => {
    const turn = workspace.turnState(session.id);
    const { createdAt = "", updatedAt = "", lastSpawnedAt } = session;
    return {
      kind: "focus",
      ...(await focusSessionProject(session, projects)),
      taskId: session.id,
      taskTitle: session.name.trim() || "Untitled session",
      state: turn === "waiting" || turn === "idle" ? "review" : "running",
      needsInput: turn === "waiting",
      columnId: "",
      updatedAt,
      startedAt: lastSpawnedAt ?? createdAt,
    };
  });
  const links = running.flatMap(({ cardLink }) => (cardLink ? [cardLink] : []));
  return {
    rows: await Promise.all(rows),
    cardKeys: new Set(links.map(({ projectSlug, cardId }) => `${projectSlug}:${cardId}`)),
  };
}

/** The link to a card names the project by its slug. */
function withProjectId(session: FocusSession, projects: readonly ProjectWithSlug[]): FocusSession {
  const { cardLink } = session;
  const project = projects.find(({ slug }) => slug === cardLink?.projectSlug);
  return cardLink && project ? { ...session, cardLink: { ...cardLink, projectSlug: project.id } } : session;
}
