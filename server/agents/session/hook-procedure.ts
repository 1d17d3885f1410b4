/*
 * Passes an agent's event to `ingestHookEvent`, along with the project's sessions and just the two
 * board functions given here. If that calls back to complete a card, the completion runs
 * unattended. Its failure goes to the log, and also into the session's activity if a folder must
 * first be allowed.
 */
import { errorMessage, logWarning } from "../../lib/log.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { moveWithSession, type WorkColumn } from "../cards/move-with-session.js";
import { completeUnattended } from "../completion/complete-unattended.js";
import type { AgentsContext } from "../context.js";
import { type HookEvent, ingestHookEvent } from "./hook-events.js";

export type HookInput = { slug: string } & Pick<
  HookEvent,
  "event" | "taskId" | "toolName" | "toolInput" | "message"
>;

/** Handles an agent's event that another program has received. Completes the card if that was its last turn. */
export async function ingestHook(ctx: AgentsContext, { slug, ...event }: HookInput) {
  const [sessions, board] = await Promise.all([ctx.getSessionManager(slug), ctx.getBoardManager(slug)]);
  const hooked = {
    slug: board.slug,
    getCard: (cardId: string) => board.getCard(cardId),
    moveCard: (cardId: string, columnId: WorkColumn) => moveWithSession(board, cardId, columnId),
  };
  // Errors from here reach the caller, unlike those of a completion, which `completeCard` catches
  // itself.
  await ingestHookEvent(sessions, hooked, event, {
    onAutoComplete: (taskId) => completeCard(ctx, sessions, slug, taskId),
  });
  return { ok: true } as const;
}

async function completeCard(
  ctx: AgentsContext,
  sessions: SessionManager,
  slug: string,
  taskId: string,
): Promise<void> {
  try {
    await completeUnattended(ctx, slug, taskId);
  } catch (error) {
    logWarning("hooks", `auto-complete of ${taskId} did not finish: ${errorMessage(error)}`);
    // Other errors end in the log. This one needs a person's decision, so it must also show in the
    // session.
    if (!(error instanceof FolderNotTrustedError)) return;
    const what = `${error.displayName} must be allowed. Click Complete to review it.`;
    // A rejection inside this `catch` block would escape from `completeCard`, so a failed update
    // is dropped.
    await sessions
      .updateActivity(taskId, `Auto-complete stopped: ${what}`, "folder-trust")
      .catch(() => undefined);
  }
}
