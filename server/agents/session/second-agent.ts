import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { isFresh } from "../../lib/fresh.js";
import { whoseWork } from "../cards/whose-work.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "./card-session.js";
import type { Visit } from "./may-come.js";
import { decidePrimaryStamp, isResponsible } from "./primary-stamp.js";
import { Refusal } from "./refusal.js";

/** Long enough to send the same wish again, and to answer what else it is asked. */
const ANSWER_MS = 60_000;

/** Cards on which somebody wants an agent here as well, with the colleague whose agent they know of. */
const answers = new Map<string, { owner: string; at: number }>();

/** Yes to the question below. It counts for no other colleague, and the card names nobody else once the agent is here. */
export function allowSecondAgent({ taskId, owner }: { taskId: string; owner: string }) {
  answers.set(taskId, { owner, at: Date.now() });
  return { ok: true } as const;
}

/**
 * No card has two agents unless somebody has said so. Who begins it afresh has: then nothing of it is expected to be here.
 */
export async function assertNobodyElseWorks(
  ctx: AgentsContext,
  { session, wish }: Pick<Visit, "session"> & Partial<Visit>,
): Promise<void> {
  if (wish?.kind === "afresh" || !session.project.cloudSynced) return;
  const whose = await whoseWork(ctx, session, session.card);
  if (whose.kind !== "elsewhere" && whose.kind !== "taken over") return;
  const { owner, isThisPerson } = whose;
  const answer = answers.get(session.cardId);
  const isAllowed = answer?.owner === owner && isFresh(answer.at, ANSWER_MS);
  // The person at this machine may have another one.
  if (isAllowed || (isThisPerson && wish?.kind !== "restart")) return;
  // Who has taken the card over in Teamwork wants the agent as well.
  if (whose.kind === "elsewhere" && (await isResponsible(ctx, session.card))) return;
  if (wish && (await isAskedNext(ctx, session))) return;
  const sentence = `${owner} has begun this card on another machine.`;
  if (wish?.isUnattended) throw new Refusal(sentence, { code: "CONFLICT" });
  const cause = { type: "BEGUN_ELSEWHERE", owner };
  throw new Refusal(`${sentence} Start an agent here as well?`, { code: "CONFLICT", cause });
}

/** Whether somebody else is responsible in Teamwork: who takes that over, wants the agent as well. */
async function isAskedNext(ctx: AgentsContext, { card, project }: CardSession): Promise<boolean> {
  if (!teamworkFlags(project).assignees) return false;
  const person = await ctx.teamwork.me().catch(() => null);
  return decidePrimaryStamp(card, person).kind === "mismatch";
}
