/*
 * Answers the app's requests about agent sessions by combining three sources: the stored session
 * records, the live terminals and the project's board. A card's id is also the key of its session
 * and its terminal, so one id leads to all three. Reading functions add the terminal's present
 * state to the record, while the acting ones check that the terminal is alive before they type a
 * command into it. Requests that can't be met end in an `RpcError`, whose message is written for
 * the user.
 */
import { cardDesignLink } from "../../../common/design-link.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { cardRequest } from "../../../common/reviews/card-request.js";
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { designRevisionPrompt } from "../../../common/reviews/prompt-text.js";
import { RpcError } from "../../lib/rpc-error.js";
import { isTokenRejected, tokenFingerprint, tokenFingerprintState } from "../../store/cloud/token-outcome.js";
import { getBrainToken } from "../../store/tokens/minted-tokens.js";
import { cleanAgentTitle } from "../agent/agent-registry.js";
import type { AgentsContext } from "../context.js";
import { assertNothingUnsent, contextWarning, deliverPrompt, typePromptsInOrder } from "./prompt-delivery.js";
import { shownActivity, shownState } from "./shown-state.js";

interface Task {
  slug: string;
  taskId: string;
}

const OK = { ok: true } as const;

/**
 * The stored record together with values that are worked out anew for each request and aren't
 * saved.
 */
export interface SessionListEntry extends SessionRecord {
  alive: boolean;
  /** Whether the agent is waiting for the user. */
  needsInput: boolean;
  /** Why a running agent may no longer reach the team's memory. Null if it can. */
  memoryFault: "rejected" | "stale" | null;
  contextWarning: { tokens: number } | null;
}

/** Returns all sessions of a project by card, with the current state of their terminals. */
export async function listSessions(
  ctx: AgentsContext,
  { slug }: { slug: string },
): Promise<Record<string, SessionListEntry>> {
  const { getSessionManager, terminalManager } = ctx;
  const records = await (await getSessionManager(slug)).list();
  // Worked out once before the loop, so that all entries are compared with the same token.
  const fingerprint = tokenFingerprint(getBrainToken());
  const isRejected = isTokenRejected(fingerprint);
  const entries = Object.entries(records).map(
    async ([taskId, record]): Promise<[string, SessionListEntry]> => {
      // Read once, so that the fields below agree with each other even if the terminal ends
      // meanwhile. If it is false, `needsInput` is false and `memoryFault` is null, whatever the
      // record contains.
      const alive = terminalManager.isAlive(taskId);
      const { brainTokenFingerprint: recorded, mcpTransport } = record;
      return [
        taskId,
        {
          ...record,
          state: shownState(ctx, record),
          latestActivity: shownActivity(ctx, record),
          alive,
          needsInput: alive && terminalManager.needsInput(taskId),
          memoryFault: alive
            ? tokenFingerprintState(recorded, fingerprint, isRejected, mcpTransport === "stdio")
            : null,
          contextWarning: await contextWarning(record, alive),
        },
      ];
    },
  );
  // The entries are completed in parallel. If one of them fails, the whole list fails.
  return Object.fromEntries(await Promise.all(entries));
}

export async function getSession(
  ctx: AgentsContext,
  { slug, taskId }: Task,
): Promise<Readonly<SessionRecord>> {
  const record = await (await ctx.getSessionManager(slug)).get(taskId);
  if (!record) throw new RpcError("NOT_FOUND", `Session "${taskId}" not found`);
  return record;
}

export async function dismissContextWarning(ctx: AgentsContext, task: Task & { tokens: number }) {
  await (await ctx.getSessionManager(task.slug)).dismissContextWarning(task.taskId, task.tokens);
  return OK;
}

/** Makes a running agent compact its context. */
export async function compactSession(ctx: AgentsContext, task: Task & { tokens?: number }) {
  // This check and the next come before the dismissal, so a refused request leaves the warning in
  // place.
  if (!ctx.terminalManager.isAlive(task.taskId)) {
    throw new RpcError("PRECONDITION_FAILED", "That session is not running, so there is nothing to compact.");
  }
  await assertNothingUnsent(ctx.terminalManager, task.taskId);
  // `tokens` is optional: without it, the agent compacts its context but no warning is dismissed.
  // Zero still counts as a number given.
  if (task.tokens !== undefined) await dismissContextWarning(ctx, { ...task, tokens: task.tokens });
  if (!(await typePromptsInOrder(ctx.terminalManager, task.taskId, ["/compact"]))) {
    throw new RpcError("INTERNAL_SERVER_ERROR", "Could not reach that session's terminal to compact it.");
  }
  return OK;
}

/** Renames a card. Also renames its running agent's conversation, without waiting for that. */
export async function renameCard(
  ctx: AgentsContext,
  { slug, cardId, title }: { slug: string; cardId: string; title: string },
): Promise<{ liveRenamed: boolean }> {
  await (await ctx.getBoardManager(slug)).updateCard(cardId, { title });
  // The card keeps the title as given to the board, while the command needs a cleaned name. "  Two
  // words " becomes `/rename Two words`. A title of control characters leaves an empty name, so no
  // command is sent.
  const name = cleanAgentTitle(title);
  const liveRenamed = name !== "" && ctx.terminalManager.isAlive(cardId);
  // `liveRenamed` therefore means that the command was handed over, not that the agent has carried
  // it out.
  if (liveRenamed) void deliverPrompt(ctx.terminalManager, cardId, `/rename ${name}`);
  return { liveRenamed };
}

/** Returns the prompt for a design's agent after a client has asked for changes. */
export async function prepareRevision(
  ctx: AgentsContext,
  { slug, feedbackCardId }: { slug: string; feedbackCardId: string },
): Promise<{ designCardId: string; revisionPrompt: string; threadIds: string[] }> {
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(feedbackCardId);
  if (!card) throw new RpcError("NOT_FOUND", "Feedback card not found");
  const link = cardDesignLink(card);
  if (!link) throw new RpcError("BAD_REQUEST", "Not a linked feedback card.");
  const { designCardId, version } = link;
  // Must come before the lookup below. An id such as `site:x` stands for a live site, so looking
  // for its card would end in the misleading message that the design no longer exists.
  if (isLiveSiteRequest(designCardId)) {
    throw new RpcError("BAD_REQUEST", "A live site request has no design to revise.");
  }
  // The link is only text in the feedback card's notes and can outlast the design, so the design
  // card is looked up before its id is returned.
  if (!(await board.getCard(designCardId))) {
    throw new RpcError("BAD_REQUEST", "Linked design card no longer exists.");
  }
  return {
    designCardId,
    revisionPrompt: designRevisionPrompt(version, card.prompt ?? ""),
    threadIds: cardRequest(card)?.threadIds ?? [],
  };
}
