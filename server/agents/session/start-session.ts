import type { ProjectSlug } from "../../../common/records/project.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import type { AgentsContext } from "../context.js";
import { bringAgent } from "./bring-agent.js";
import { designToRevise } from "./feedback-on-design.js";
import type { Revision } from "./revision.js";
import { prepareRevision } from "./session-procedures.js";

export interface StartInput {
  slug: ProjectSlug;
  cardId: string;
  /** Replaces the card's prompt, in a new conversation. */
  promptOverride?: string | undefined;
  /** Whether to start a new conversation, so that the agent doesn't know what it did on the card before. */
  afresh?: boolean | undefined;
  /** Set if the agent revises a design after a client's review. The prompt then contains the client's text. */
  revision?: Revision | undefined;
  /** Whether nobody is there to answer the agent's questions. */
  isUnattended?: boolean | undefined;
}

/**
 * Starts an agent for a card. If the card is a client's comment on a design, starts the agent of the design's own card.
 */
export async function startSession(ctx: AgentsContext, input: StartInput): Promise<Readonly<SessionRecord>> {
  const { slug, cardId, promptOverride, afresh, revision } = input.revision
    ? input
    : ((await revisionOf(ctx, input)) ?? input);
  return bringAgent(ctx, {
    slug,
    cardId,
    revision,
    isUnattended: input.isUnattended,
    kind: afresh ? "afresh" : "start",
    words: promptOverride,
  });
}

async function revisionOf(ctx: AgentsContext, { slug, cardId }: StartInput): Promise<StartInput | null> {
  const project = await ctx.registry.get(slug);
  if (project?.repoPath !== getDesignDnaRepoDir()) return null;
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card || !designToRevise(project, card)) return null;
  const { designCardId, revisionPrompt, threadIds } = await prepareRevision(ctx, {
    slug,
    feedbackCardId: cardId,
  });
  return { slug, cardId: designCardId, promptOverride: revisionPrompt, revision: { threadIds } };
}
