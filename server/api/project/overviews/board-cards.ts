import type { Card } from "../../../../common/records/board.js";
import { TtlCache } from "../../../lib/ttl-cache.js";
import { activeSessionCards } from "../../../store/board/active-session-cards.js";
import type { ProjectBoard } from "../../../store/board/board-store.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import type { ServerContext } from "../../context.js";

/** Only for boards that can't be had: each question looks anew. */
const lastCards = new TtlCache<Readonly<Card>[]>(0);

export const forgetLastCards = (): void => lastCards.clear();

type Context = Pick<ServerContext, "getBoardManager" | "getSessionManager">;

/**
 * A project's cards for a list that looks every few seconds. A shared board is read once a minute, whichever of the lists
 * is shown; what is changed on this machine shows at once.
 */
export async function listedCards(
  ctx: Context,
  { slug, cloudSynced }: Pick<ProjectWithSlug, "slug" | "cloudSynced">,
): Promise<Readonly<Card>[]> {
  const read = async () => boardCards(await ctx.getBoardManager(slug));
  if (!cloudSynced) return lastCards.get(slug, read);
  if (await haveAgentsMovedOn(ctx, slug)) activeSessionCards.expire(slug);
  return activeSessionCards.get(slug, read);
}

/** By project, what its agents did when their cards were last listed. */
const lastStates = new Map<string, string>();

/** An agent's hook moves its card in a process of its own, and notes that in the session. */
async function haveAgentsMovedOn({ getSessionManager }: Context, slug: string): Promise<boolean> {
  const sessions = await (await getSessionManager(slug)).list();
  const states = Object.values(sessions)
    .map(({ taskId, state }) => `${taskId} ${state}`)
    .join();
  const before = lastStates.get(slug);
  lastStates.set(slug, states);
  return before !== undefined && before !== states;
}

/** An overview of all projects does not wait longer for one of them. */
export const SILENCE_LIMIT_MS = 5_000;

/** Boards that were found silent, until their answer comes after all. */
const silent = new WeakSet<ProjectBoard>();

/**
 * A board's cards, or a failure when it keeps silent. It is not asked again while it still owes an answer: overviews
 * are drawn every few seconds.
 */
export async function boardCards(board: ProjectBoard): Promise<Readonly<Card>[]> {
  if (silent.has(board)) throw silenceOf(board);
  const answer = board.getCards();
  return inTime(answer, () => {
    silent.add(board);
    const hear = () => void silent.delete(board);
    answer.then(hear, hear);
    return silenceOf(board);
  });
}

function silenceOf({ slug }: ProjectBoard): Error {
  return new Error(`The board of ${slug} did not answer within ${SILENCE_LIMIT_MS / 1000} s.`);
}

/** Passes an answer on, or fails with what `giveUp` says when it takes too long. */
export async function inTime<T>(answer: Promise<T>, giveUp: () => Error): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(giveUp()), SILENCE_LIMIT_MS);
  });
  return Promise.race([answer, limit]).finally(() => clearTimeout(timer));
}
