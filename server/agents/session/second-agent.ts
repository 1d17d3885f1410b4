import { whoseWork } from "../cards/whose-work.js";
import type { AgentsContext } from "../context.js";
import type { Visit } from "./may-come.js";
import { Refusal } from "./refusal.js";

/** Long enough for the page to send the same wish again. */
const ANSWER_MS = 60_000;

/** Cards on which somebody wants an agent here as well, with the colleague whose agent they know of. */
const answers = new Map<string, { owner: string; until: number }>();

/** Yes to the question below. It counts for the next start, and for nobody but this colleague. */
export function allowSecondAgent({ taskId, owner }: { taskId: string; owner: string }) {
  answers.set(taskId, { owner, until: Date.now() + ANSWER_MS });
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
  answers.delete(session.cardId);
  const isAllowed = answer?.owner === owner && Date.now() < answer.until;
  // The person at this machine may have another one.
  if (isAllowed || (isThisPerson && wish?.kind !== "restart")) return;
  const sentence = `${owner} has begun this card on another machine.`;
  if (wish?.isUnattended) throw new Refusal(sentence, { code: "CONFLICT" });
  const cause = { type: "BEGUN_ELSEWHERE", owner };
  throw new Refusal(`${sentence} Start an agent here as well?`, { code: "CONFLICT", cause });
}
