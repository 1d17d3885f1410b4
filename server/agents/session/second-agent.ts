import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { isFresh } from "../../lib/fresh.js";
import { whoseWork } from "../cards/whose-work.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "./card-session.js";
import { decidePrimaryStamp, isResponsible } from "./primary-stamp.js";
import { Refusal } from "./refusal.js";
import type { StartAttempt } from "./start-checks.js";

/** How long the user's answer counts: long enough to send the same request again, and to answer its other questions. */
const ANSWER_MS = 60_000;

/**
 * The cards for which the user has allowed an agent on this machine, each with the colleague whose agent already works
 * on the card.
 */
const answers = new Map<string, { owner: string; at: number }>();

/**
 * Records that the user wants an agent here although this colleague's agent works on the card. Once the agent is here,
 * the card names the user instead.
 */
export function allowSecondAgent({ taskId, owner }: { taskId: string; owner: string }) {
  answers.set(taskId, { owner, at: Date.now() });
  return { ok: true } as const;
}

/**
 * Throws if a colleague's agent works on the card, unless the user has allowed a second one. A user who starts over
 * needs no permission, because then nothing of the earlier work is expected here.
 */
export async function assertNobodyElseWorks(
  ctx: AgentsContext,
  { session, request }: Pick<StartAttempt, "session"> & Partial<StartAttempt>,
): Promise<void> {
  if (request?.kind === "afresh" || !session.project.cloudSynced) return;
  const whose = await whoseWork(ctx, session, session.card);
  if (whose.kind !== "elsewhere" && whose.kind !== "taken over") return;
  const { owner, isThisPerson } = whose;
  const answer = answers.get(session.cardId);
  const isAllowed = answer?.owner === owner && isFresh(answer.at, ANSWER_MS);
  // Users may have agents for the same card on several of their computers, but no restart may start a second one by
  // itself.
  if (isAllowed || (isThisPerson && request?.kind !== "restart")) return;
  // Don't ask a user who has taken over the card in Teamwork, because they also want its agent here.
  if (whose.kind === "elsewhere" && (await isResponsible(ctx, session.card))) return;
  if (request && (await isAskedNext(ctx, session))) return;
  const sentence = `${owner} has begun this card on another machine.`;
  if (request?.isUnattended) throw new Refusal(sentence, { code: "CONFLICT" });
  const cause = { type: "BEGUN_ELSEWHERE", owner };
  throw new Refusal(`${sentence} Start an agent here as well?`, { code: "CONFLICT", cause });
}

/**
 * Checks whether somebody else is responsible for the card in Teamwork. The user is then asked to take it over, which
 * also answers whether they want an agent here.
 */
async function isAskedNext(ctx: AgentsContext, { card, project }: CardSession): Promise<boolean> {
  if (!teamworkFlags(project).assignees) return false;
  const person = await ctx.teamwork.me().catch(() => null);
  return decidePrimaryStamp(card, person).kind === "mismatch";
}
