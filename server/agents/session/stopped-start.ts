import { RpcError } from "../../lib/rpc-error.js";
import type { AgentsContext } from "../context.js";
import { isCardStopped } from "./card-lock.js";
import type { SessionContext } from "./card-session.js";

/**
 * If a user has stopped the card meanwhile, ends its agent and throws. Call this before each step of a start that takes
 * long.
 */
export async function endIfStopped(
  { terminalManager }: Pick<AgentsContext, "terminalManager">,
  { cardId, sessions }: Pick<SessionContext, "cardId" | "sessions">,
): Promise<void> {
  if (!isCardStopped(cardId)) return;
  await terminalManager.killSession(cardId);
  if (await sessions.get(cardId)) await sessions.setState(cardId, "paused");
  throw new RpcError("CONFLICT", "The start was stopped.", { type: "START_STOPPED" });
}
