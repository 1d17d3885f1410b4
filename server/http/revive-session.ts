import { takenOverBy } from "../agents/cards/card-owner.js";
import { moveWithSession } from "../agents/cards/move-with-session.js";
import { withCardLock } from "../agents/session/card-lock.js";
import { CLAUDE_SETUP_TERMINAL_ID, isShellTerminalId } from "../agents/terminal/terminal-manager.js";
import type { ServerContext } from "../api/context.js";
import { findSession } from "./find-session.js";

const CHECK_INTERVAL_MS = 1_000;

type ReviveContext = Pick<
  ServerContext,
  "registry" | "getBoardManager" | "getSessionManager" | "terminalManager"
>;

/**
 * Returns a function to call when the user types into a terminal. If the card is in Review or In Progress and its agent
 * was paused or waiting for review, sets the session to running and moves the card to In Progress. A card that a
 * colleague has taken over isn't moved.
 */
export function reviveOnTerminalInput(ctx: ReviveContext): (taskId: string) => void {
  const slugs = new Map<string, string>();
  const justChecked = new Set<string>();

  async function revive(taskId: string): Promise<void> {
    const slug = slugs.get(taskId) ?? (await findSession(ctx, taskId))?.project.slug;
    if (slug === undefined) return;
    slugs.set(taskId, slug);
    const sessions = await ctx.getSessionManager(slug);
    const { state, takenAs } = (await sessions.get(taskId)) ?? {};
    if (state !== "review" && state !== "paused") return;
    const board = await ctx.getBoardManager(slug);
    const card = await board.getCard(taskId);
    const column = card?.columnId;
    if (column !== "review" && column !== "in-progress") return;
    if (column === "review" && !takenOverBy(card ?? {}, takenAs))
      await moveWithSession(board, taskId, "in-progress");
    await sessions.setState(taskId, "running");
  }

  return (taskId) => {
    if (isShellTerminalId(taskId) || taskId.startsWith("__focus__") || taskId === CLAUDE_SETUP_TERMINAL_ID)
      return;
    // Skip terminals that have ended, because typing there reaches no agent, and those that were checked a moment ago.
    if (justChecked.has(taskId) || !ctx.terminalManager.isAlive(taskId)) return;
    justChecked.add(taskId);
    setTimeout(() => justChecked.delete(taskId), CHECK_INTERVAL_MS).unref();
    // Takes the card's lock, so that a card that is just being completed stays completed. A failure doesn't matter,
    // because the agent has the typed text in any case.
    withCardLock(taskId, () => revive(taskId)).catch(() => undefined);
  };
}
