import { isInProgress } from "../../common/records/columns.js";
import { ServerRpcError } from "../../server/lib/loopback-rpc.js";
import type { Visit } from "./visit.js";

const SETTLE_LIMIT_MS = 5_000;
const SETTLE_POLL_MS = 250;

/** Tells the user whether the session continues. Returns the command's exit code. */
export async function leaveSession(visit: Visit, cardId: string, tmuxCode: number): Promise<number> {
  const { deps } = visit;
  if (await deps.tmuxAlive(cardId)) {
    // Print nothing, because tmux has already printed why it couldn't show the session.
    if (tmuxCode !== 0) return 1;
    deps.log("Detached. The session keeps running. Reattach with the same command.");
    return 0;
  }
  deps.log(await describeEnd(visit, cardId));
  return 0;
}

async function describeEnd(visit: Visit, cardId: string): Promise<string> {
  try {
    const { session, card } = await readSettled(visit, cardId);
    if (!card) return "Session ended.";
    const columns = await visit.server.query("board.getColumns", { slug: visit.project.slug });
    const column = columns.find(({ id }) => id === card.columnId)?.title ?? card.columnId;
    const code = session.state === "failed" ? ` Exit code ${session.exitCode}.` : "";
    return `Session ended. Card ${cardId} is in ${column}.${code}`;
  } catch (error) {
    if (error instanceof ServerRpcError && error.status === null) return "Session ended.";
    throw error;
  }
}

/** Waits for the server, which notices the agent's end a moment later than tmux and then moves the card. */
async function readSettled({ deps, project: { slug }, server }: Visit, cardId: string) {
  for (let waited = 0; ; waited += SETTLE_POLL_MS) {
    const [session, card] = await Promise.all([
      server.query("session.get", { slug, taskId: cardId }),
      server.query("board.getCard", { slug, cardId }),
    ]);
    const isMoving = session.state === "review" && card?.autoReview && isInProgress(card.columnId);
    if ((session.state !== "running" && !isMoving) || waited >= SETTLE_LIMIT_MS) return { session, card };
    await deps.sleep(SETTLE_POLL_MS);
  }
}
