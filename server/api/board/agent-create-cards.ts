import { mergeCardDefaults } from "../../../common/card-defaults.js";
import type { Card, Isolation } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { findNamedBase } from "../../agents/cards/choose-base.js";
import { columnForNewCard, createCard } from "../../agents/cards/create-card.js";
import { repoShape } from "../../agents/merging/multi-repo.js";
import { errorMessage } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import type { ServerContext } from "../context.js";
import { giveBackCardQuota, recordAgentCard, takeCardQuota } from "./agent-cards.js";
import { releaseDedupeKeys, takeDedupeKeys } from "./agent-dedupe-keys.js";
import { asSentence } from "./explain-to-agent.js";

/**
 * If creating the cards takes longer than this, the server stops and reports how many are missing. Some clients give up
 * after a minute, and then request all cards again.
 */
const LONGEST_CALL_MS = 20_000;

interface AgentCardInput {
  title: string;
  prompt: string;
  marrowbyIssueKey?: string;
}

export interface AgentCreated {
  created: { id: string; title: string }[];
  /** The number of cards that weren't created because the session has reached its limit. */
  refused: number;
  /**
   * Cards that weren't created because of a failure. If one of them exists after all, the next attempt returns it
   * instead of creating it twice.
   */
  notMade?: { count: number; reason: string };
}

/** Creates the cards that an agent asks for, in the board's first column. */
export async function agentCreateCards(
  ctx: ServerContext,
  input: { slug: string; session: string; cards: AgentCardInput[]; baseRef?: string; ownCard?: string },
): Promise<AgentCreated> {
  // The session of a card has the card's id as its name. A session in Focus has another name, so it also sends the id
  // of its card.
  const { slug, session, cards, baseRef, ownCard = session } = input;
  const began = performance.now();
  const board = await ctx.getBoardManager(slug);
  const columnId = await columnForNewCard(board, "first");
  const project = await ctx.registry.get(slug).catch(() => null);
  const defaults = mergeCardDefaults(project?.cardDefaults, ctx.config.cardDefaults);
  const isolation: Isolation = defaults.isolation === "direct" ? "direct" : "worktree";
  const workspace = {
    isolation,
    ...(project && (await chooseRepositories(project, board, ownCard, baseRef))),
  };

  const granted = takeCardQuota(session, cards.length);
  const created: AgentCreated["created"] = [];
  const wanted = cards.slice(0, granted);
  const refused = cards.length - granted;
  let dedupeKeys: string[] = [];
  try {
    dedupeKeys = await takeDedupeKeys(slug, session, wanted, await board.getCards());
    for (const [index, card] of wanted.entries()) {
      if (index > 0 && performance.now() - began > LONGEST_CALL_MS) {
        throw new Error("This takes too long for a single call.");
      }
      const { id, title } = await createCard(ctx, {
        slug,
        origin: "agent",
        wish: dedupeKeys[index],
        card: { ...card, ...workspace, columnId, tags: ["by-claude"] },
        // Record each card at once, so that the session may run it even if a later card can't be created.
        complete: async (made) => void (await recordAgentCard(slug, session, made.id)),
      });
      created.push({ id, title });
    }
  } catch (error) {
    // Only throw if no card was created. Otherwise the agent wouldn't know about the created ones, and would request
    // them again.
    if (created.length === 0) throw error;
    const reason = asSentence(errorMessage(error));
    return { created, refused, notMade: { count: granted - created.length, reason } };
  } finally {
    giveBackCardQuota(session, granted - created.length);
    await releaseDedupeKeys(dedupeKeys, dedupeKeys.slice(0, created.length));
  }
  return { created, refused };
}

type RepositoryChoice = Pick<Card, "repos" | "repoBaseRefs"> & { baseRef?: string };

/**
 * Chooses the new cards' repositories, and their bases if the agent has named one. In a project with several
 * repositories, the cards work in the same ones as the session's own card. If that isn't known, they work in all of
 * them.
 */
async function chooseRepositories(
  { repoPath }: ProjectMeta,
  board: ProjectBoard,
  ownCard: string,
  baseRef: string | undefined,
): Promise<RepositoryChoice> {
  const shape = await repoShape(repoPath);
  const own = shape.kind === "multi" ? (await board.getCard(ownCard))?.repos : undefined;
  const repos = shape.kind === "multi" ? (own?.length ? own : shape.repos) : undefined;
  if (!baseRef) return { repos };
  return { repos, ...(await findNamedBase(repoPath, repos, baseRef)) };
}
