import type { AgentsContext } from "../../agents/context.js";
import { slugOf } from "../../agents/session/card-session.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { TimeDestination } from "./time-settings.js";

type Context = Pick<AgentsContext, "registry" | "timeAutoLog">;

export interface LoggedCard {
  slug?: string | undefined;
  cardId?: string | undefined;
  /** When the card's time was last logged, as far as the person knows; null for never. Without it nobody looks. */
  loggedAt?: string | null | undefined;
}

const sending = new KeyedQueue();

/** Sends time and marks its card. The tracker takes the same time twice, and the card may be open in two windows. */
export async function sendCardTime<T>(
  ctx: Context,
  { slug, cardId, loggedAt }: LoggedCard,
  destination: TimeDestination,
  send: () => Promise<T>,
): Promise<T> {
  if (!slug || !cardId) return send();
  const key = await slugOf(ctx, slug).catch(() => slug);
  return sending.run(`${key}/${cardId}`, async () => {
    const time =
      loggedAt === undefined ? null : await ctx.timeAutoLog.openTime(key, cardId).catch(() => null);
    if (time?.logged && time.logged.at !== loggedAt)
      throw new RpcError("CONFLICT", "This card's time was logged in another window.");
    const sent = await send();
    await markCardTimeLogged(ctx, slug, cardId, destination);
    return sent;
  });
}

/** After a person has logged the time of a card. The entry is there: nothing here makes that a failure. */
export async function markCardTimeLogged(
  ctx: Context,
  project: string,
  cardId: string,
  destination: TimeDestination,
): Promise<void> {
  try {
    await ctx.timeAutoLog.loggedFromDialog(await slugOf(ctx, project), cardId, destination);
  } catch (error) {
    const what = "logged, but the card was not marked";
    logWarning("time-log", `${project}/${cardId}: ${what}: ${errorMessage(error)}`);
  }
}
