/*
 * Turns running Focus sessions into rows for the list of active sessions. Templates and stopped
 * sessions are dropped first, and the rest yields both the rows and the keys of linked cards.
 * `activeSessions` uses the keys to leave out a card's own row.
 */
import { focusSessionProject, linkedProject } from "../../../focus/focus-session-project.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import type { ServerContext } from "../../context.js";
import type { ActiveSessionSummary } from "./active-sessions.js";

/** Returns the running Focus sessions, and the cards that they work on as "<project id>:<card id>". */
export async function runningFocusSessions(
  ctx: ServerContext,
  projects: readonly ProjectWithSlug[],
): Promise<{ rows: ActiveSessionSummary[]; cardKeys: Set<string> }> {
  const [store, manager, workspace] = await Promise.all([
    ctx.getFocusStore(),
    ctx.getFocusManager(),
    ctx.getFocusWorkspace(),
  ]);
  const running = (await store.list()).filter((session) => !session.isTemplate && manager.isRunning(session));
  const rows = running.map(async (session): Promise<ActiveSessionSummary> => {
    // The turn "waiting" gives the state "review" with `needsInput`, "idle" gives "review" without
    // it, and other turns give "running".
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
  // A key must equal what `keyOf` returns for the card's row, so it starts with the project's id.
  const keys = running.flatMap(({ cardLink }) => {
    const project = linkedProject(cardLink, projects);
    return cardLink && project ? [`${project.id}:${cardLink.cardId}`] : [];
  });
  return { rows: await Promise.all(rows), cardKeys: new Set(keys) };
}
