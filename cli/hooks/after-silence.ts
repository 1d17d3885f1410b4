import { findLiveOwner } from "../../server/boot/ownership.js";
import { wait } from "../../server/lib/wait.js";
import { openContext } from "../open-context.js";
import { startUp } from "../start-up.js";

/**
 * How long to wait until the hours are corrected. This is short, because the agent waits for its hook. On a shared
 * board, the card comes from the team cloud, which may be slow.
 */
const LIMIT_MS = 2_000;

/**
 * Subtracts the time since `since` from a card's hours, because its agent stood still or the computer slept. Does
 * nothing while a server is running, because that does it itself. Without this, the next server would count the time as
 * work.
 */
export async function subtractSilence(slug: string, cardId: string, since: number): Promise<void> {
  if (await findLiveOwner()) return;
  await startUp("hooks ingest");
  const { timeAutoLog } = await openContext();
  await Promise.race([timeAutoLog.stoodStill(slug, cardId, since), wait(LIMIT_MS, { unref: true })]);
}
