import type { ProjectSlug } from "../../../common/records/project.js";
import type { SessionRecord } from "../../../common/records/session.js";
import type { AgentsContext } from "../context.js";
import { bringAgent } from "./bring-agent.js";
import type { Revision } from "./revision.js";

export interface ResumeInput {
  slug: ProjectSlug;
  taskId: string;
  feedback?: string | undefined;
  /** Set if the agent revises a design after a client's review. The feedback then contains the client's text. */
  revision?: Revision | undefined;
}

/**
 * Continues a card's conversation. Sends a message to its running agent, or starts one that remembers the conversation.
 */
export function resumeSession(
  ctx: AgentsContext,
  { slug, taskId, feedback, revision }: ResumeInput,
): Promise<Readonly<SessionRecord>> {
  return bringAgent(ctx, { slug, cardId: taskId, kind: "resume", words: feedback, revision });
}
