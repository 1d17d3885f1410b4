import type { AgentsContext } from "../../agents/context.js";
import { slugOf } from "../../agents/session/card-session.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import type { TimeDestination } from "./time-settings.js";

/** After a person has logged the time of a card. The entry is there: nothing here makes that a failure. */
export async function markCardTimeLogged(
  ctx: Pick<AgentsContext, "registry" | "timeAutoLog">,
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
