import { BACKLOG_COLUMN, REVIEW_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { assertNoFocusSession } from "../cards/focus-check.js";
import type { AgentsContext } from "../context.js";
import { assertWorktreesThere } from "../worktrees/worktrees-folder.js";
import { findAgentProblem } from "./agent-problem.js";
import type { CardSession } from "./card-session.js";
import { Refusal } from "./refusal.js";
import { assertNobodyElseWorks } from "./second-agent.js";
import type { Wish } from "./wish.js";

/** An agent that is wanted at a card, as far as those who have a say need to know. */
export interface Visit {
  session: CardSession;
  wish: Wish;
  /** An agent of the card is there, and is only spoken to. */
  isLiving: boolean;
}

/** Throws a `Refusal`, and changes nothing: the next one may still say no. */
type Question = (ctx: AgentsContext, visit: Visit) => Promise<void>;

/** All who have a say before an agent comes to a card, whoever wants it there. A new one is a line here. */
const QUESTIONS: readonly Question[] = [
  assertAgentRuns,
  assertIsNotInFocus,
  assertNothingIsMissing,
  assertDiskIsThere,
  assertNobodyElseWorks,
  assertIsStillWanted,
];

export async function assertMayCome(ctx: AgentsContext, visit: Visit): Promise<void> {
  for (const ask of QUESTIONS) await ask(ctx, visit);
}

async function assertAgentRuns(_: AgentsContext, { session, isLiving }: Visit): Promise<void> {
  const problem = isLiving ? null : await findAgentProblem(session.card);
  if (problem) throw new Refusal(problem.refusal, { reason: problem.reason });
}

function assertIsNotInFocus(ctx: AgentsContext, { session }: Visit): Promise<void> {
  return assertNoFocusSession(ctx, session.cardId);
}

/** Only for work that begins: what is under way goes on, whatever the card was made to wait for since. */
async function assertNothingIsMissing(_: AgentsContext, { session, wish }: Visit): Promise<void> {
  if (wish.kind === "resume" || wish.kind === "restart") return;
  const { cardId, board } = session;
  if (!(await board.hasUnmetDependencies(cardId))) return;
  throw new Refusal(`Card "${cardId}" has unmet dependencies`, { reason: "unmet dependencies" });
}

/** Else its worktree would be made anew, without what it holds. */
async function assertDiskIsThere(_: AgentsContext, { session, isLiving }: Visit): Promise<void> {
  if (!isLiving && session.card.isolation === "worktree") await assertWorktreesThere();
}

/** Somebody may have put the card elsewhere while this computer was off. Who brings its agent back by hand knows that. */
async function assertIsStillWanted(_: AgentsContext, { session, wish }: Visit): Promise<void> {
  const { card, cardId, sessions } = session;
  if (wish.kind !== "restart") return;
  const record = await sessions.get(cardId);
  // One that is through only comes back to be asked, or to be completed.
  const isThrough = card.columnId === REVIEW_COLUMN && record?.turn === "over";
  const place = isThrough ? undefined : ASIDE.get(card.columnId);
  if (place) throw new Refusal(`Its card was put ${place} while this computer was off.`);
}

const ASIDE = new Map([
  [BACKLOG_COLUMN, "back into the backlog"],
  [REVIEW_COLUMN, "into Review"],
  [TRASH_COLUMN, "into the trash"],
]);
