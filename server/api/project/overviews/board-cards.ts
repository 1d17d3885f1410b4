import type { Card } from "../../../../common/records/board.js";
import { TtlCache } from "../../../lib/ttl-cache.js";
import { activeSessionCards } from "../../../store/board/active-session-cards.js";
import type { ProjectBoard } from "../../../store/board/board-store.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import type { ServerContext } from "../../context.js";

/**
 * The last known cards of each board on this machine. Each request reads the board again, so these cards are only used
 * if that fails.
 */
const lastCards = new TtlCache<Readonly<Card>[]>(0);

export const forgetLastCards = (): void => lastCards.clear();

type Context = Pick<ServerContext, "getBoardManager" | "getSessionManager">;

/**
 * Returns a project's cards for lists that are updated every few seconds. A shared board is read only once a minute for
 * all lists, but changes on this machine are shown at once.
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

/** What each project's agents were doing when its cards were last listed. */
const lastStates = new Map<string, string>();

/**
 * Checks whether an agent's state has changed. Its hook moves the card in another process, and this process can only
 * see that from the session.
 */
async function haveAgentsMovedOn({ getSessionManager }: Context, slug: string): Promise<boolean> {
  const sessions = await (await getSessionManager(slug)).list();
  const states = Object.values(sessions)
    .map(({ taskId, state }) => `${taskId} ${state}`)
    .join();
  const before = lastStates.get(slug);
  lastStates.set(slug, states);
  return before !== undefined && before !== states;
}

/** How long an overview of all projects waits for one of them. */
export const SILENCE_LIMIT_MS = 5_000;

/** Boards that didn't answer in time. They are removed once their answer arrives. */
const silent = new WeakSet<ProjectBoard>();

/**
 * Returns a board's cards, or throws if it doesn't answer in time. Doesn't ask again before the late answer arrives,
 * because overviews are updated every few seconds.
 */
export async function boardCards(board: ProjectBoard): Promise<Readonly<Card>[]> {
  if (silent.has(board)) throw silenceOf(board);
  const answer = board.getCards();
  return withTimeLimit(answer, () => {
    silent.add(board);
    const hear = () => void silent.delete(board);
    answer.then(hear, hear);
    return silenceOf(board);
  });
}

function silenceOf({ slug }: ProjectBoard): Error {
  return new Error(`The board of ${slug} did not answer within ${SILENCE_LIMIT_MS / 1000} s.`);
}

/** Returns the answer, or throws the error from `giveUp` if it takes too long. */
export async function withTimeLimit<T>(answer: Promise<T>, giveUp: () => Error): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(giveUp()), SILENCE_LIMIT_MS);
  });
  return Promise.race([answer, limit]).finally(() => clearTimeout(timer));
}
