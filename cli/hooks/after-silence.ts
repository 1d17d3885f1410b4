import { findLiveOwner } from "../../server/boot/ownership.js";
import { wait } from "../../server/lib/wait.js";
import { openContext } from "../open-context.js";
import { startUp } from "../start-up.js";

/** The agent waits for its hook. On a shared board the card comes from the team cloud, which may be slow. */
const LIMIT_MS = 2_000;

/**
 * Without a server nobody sees an agent stand still, or the computer sleep. The event that ends the silence takes it off
 * the card's hours itself: to the next server the agent would look as if it had worked until now.
 */
export async function takeOffSilence(slug: string, cardId: string, since: number): Promise<void> {
  if (await findLiveOwner()) return;
  await startUp("hooks ingest");
  const { timeAutoLog } = await openContext();
  await Promise.race([timeAutoLog.stoodStill(slug, cardId, since), wait(LIMIT_MS, { unref: true })]);
}
