import type { AgentsContext } from "../../agents/context.js";
import { logFailure } from "../../lib/log.js";
import { patchTriage } from "./triage.js";

interface MailCard {
  slug: string;
  cardId: string;
  title: string;
}

/**
 * Notes on a thread that it has a card, from whichever screen that was made, so that nobody makes a second one. Never fails:
 * the card is there, and whoever heard of a failure would make another one.
 */
export async function noteMailCard(
  { config }: Pick<AgentsContext, "config">,
  threadId: string,
  card: MailCard,
): Promise<void> {
  // The card is the newest word on whose thread it is.
  const done = { converted: true, card, project: undefined };
  await patchTriage(config.email?.provider ?? "gmail", threadId, done).catch((error: unknown) =>
    logFailure("inbox.convertToTask", "could not note the card on its thread", error),
  );
}
