import type { Card } from "../../../common/records/board.js";
import { isInProgress } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import { postUnmeasuredUsage, postUsageEvent } from "./usage-capture.js";

/** Reports to the team cloud what a card's session has used so far. Does nothing without a session or a team cloud. */
export async function reportSessionUsage(
  sessions: Pick<SessionManager, "get">,
  board: Pick<ProjectBoard, "slug" | "getCard">,
  cardId: string,
): Promise<void> {
  const record = await sessions.get(cardId);
  if (!record) return;
  const card = await board.getCard(cardId).catch(() => null);
  const { claudeSessionId, startedAt } = record;
  const span = {
    taskId: cardId,
    projectSlug: board.slug,
    durationMs: card ? sessionTimeMs(card, record, Date.now()) : undefined,
    startedAt,
  };
  const agent = getAgentDescriptor(card?.agent);
  if (agent.reportsUsage) await postUsageEvent({ claudeSessionId, ...span });
  else await postUnmeasuredUsage({ agentId: agent.id, ...span });
}

/** Returns the card's time since the session started, including the time that is still running. */
function sessionTimeMs(card: Card, { cardTimeMsAtStart }: SessionRecord, now: number): number {
  const { columnId, inProgressSince, totalTimeMs = 0 } = card;
  const running = isInProgress(columnId) && inProgressSince ? Math.max(0, now - inProgressSince) : 0;
  const accounted = cardTimeMsAtStart === undefined ? 0 : Math.max(0, totalTimeMs - cardTimeMsAtStart);
  return running + accounted;
}
