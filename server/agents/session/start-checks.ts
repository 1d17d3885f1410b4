import { BACKLOG_COLUMN, REVIEW_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { assertNoFocusSession } from "../cards/focus-check.js";
import type { AgentsContext } from "../context.js";
import { assertWorktreesThere } from "../worktrees/worktrees-folder.js";
import { findAgentProblem } from "./agent-problem.js";
import type { AgentRequest } from "./agent-request.js";
import type { CardSession } from "./card-session.js";
import { Refusal } from "./refusal.js";
import { assertNobodyElseWorks } from "./second-agent.js";

/** A request for an agent, with what the checks below need to know. */
export interface StartAttempt {
  session: CardSession;
  request: AgentRequest;
  /** Whether the card's agent is already running and won't be replaced. */
  isLiving: boolean;
}

/**
 * Throws a `Refusal` if no agent may work on the card. Must not change anything, because the next check may still
 * refuse.
 */
type StartCheck = (ctx: AgentsContext, visit: StartAttempt) => Promise<void>;

/** All checks before an agent starts or continues work on a card, no matter who requested it. Add a new check here. */
const START_CHECKS: readonly StartCheck[] = [
  assertAgentRuns,
  assertIsNotInFocus,
  assertNothingIsMissing,
  assertDiskIsThere,
  assertNobodyElseWorks,
  assertIsStillWanted,
];

export async function assertCanStart(ctx: AgentsContext, visit: StartAttempt): Promise<void> {
  for (const ask of START_CHECKS) await ask(ctx, visit);
}

async function assertAgentRuns(_: AgentsContext, { session, isLiving }: StartAttempt): Promise<void> {
  const problem = isLiving ? null : await findAgentProblem(session.card);
  if (problem) throw new Refusal(problem.refusal, { reason: problem.reason });
}

function assertIsNotInFocus(ctx: AgentsContext, { session }: StartAttempt): Promise<void> {
  return assertNoFocusSession(ctx, session.cardId);
}

/**
 * Throws if the card depends on cards that aren't done. Only applies to new work: work that has started continues, even
 * if the card has got dependencies since.
 */
async function assertNothingIsMissing(_: AgentsContext, { session, request }: StartAttempt): Promise<void> {
  if (request.kind === "resume" || request.kind === "restart") return;
  const { cardId, board } = session;
  if (!(await board.hasUnmetDependencies(cardId))) return;
  throw new Refusal(`Card "${cardId}" has unmet dependencies`, { reason: "unmet dependencies" });
}

/**
 * Throws if the disk with the worktrees isn't connected. Otherwise the card's worktree would be created again without
 * its content.
 */
async function assertDiskIsThere(_: AgentsContext, { session, isLiving }: StartAttempt): Promise<void> {
  if (!isLiving && session.card.isolation === "worktree") await assertWorktreesThere();
}

/**
 * On a restart, throws if the card was moved to the backlog, to Review or to the trash while this computer was off. A
 * user who resumes the agent by hand knows where the card is.
 */
async function assertIsStillWanted(_: AgentsContext, { session, request }: StartAttempt): Promise<void> {
  const { card, cardId, sessions } = session;
  if (request.kind !== "restart") return;
  const record = await sessions.get(cardId);
  // A finished agent may come back to a card in Review, because it only answers questions there, or is needed to
  // complete the card.
  const isThrough = card.columnId === REVIEW_COLUMN && record?.turn === "over";
  const column = isThrough ? undefined : ASIDE.get(card.columnId);
  if (column) throw new Refusal(`Its card was put ${column} while this computer was off.`);
}

const ASIDE = new Map([
  [BACKLOG_COLUMN, "back into the backlog"],
  [REVIEW_COLUMN, "into Review"],
  [TRASH_COLUMN, "into the trash"],
]);
