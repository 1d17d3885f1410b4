import type { Sending } from "../../../common/time/time-log.js";
import type { AgentsContext, EntryByHand } from "../../agents/context.js";

export interface LoggedCard extends Pick<EntryByHand<unknown>, "loggedAt"> {
  slug?: string | undefined;
  cardId?: string | undefined;
}

/** Sends time to a tracker. If the time belongs to a card, notes that on the card. */
export async function sendCardTime<T>(
  ctx: Pick<AgentsContext, "registry" | "timeAutoLog">,
  { slug, cardId, loggedAt }: LoggedCard,
  destination: EntryByHand<T>["destination"],
  send: (sending: Sending) => Promise<T>,
): Promise<T> {
  if (!slug || !cardId) return send({});
  return ctx.timeAutoLog.logByHand(slug, cardId, { destination, loggedAt, send });
}
