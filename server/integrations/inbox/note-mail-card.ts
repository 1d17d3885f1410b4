import type { TriageEntry } from "../../../common/mail/inbox.js";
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
  /** The card's former id, if it was moved. A thread that has another card by now keeps that one. */
  formerId?: string,
): Promise<void> {
  // The card is the newest word on whose thread it is.
  const done = { converted: true, card, project: undefined };
  const noted = (stored: TriageEntry) =>
    formerId && stored.card && stored.card.cardId !== formerId ? stored : done;
  await patchTriage(config.email?.provider ?? "gmail", threadId, noted).catch((error: unknown) =>
    logFailure("inbox.convertToTask", "could not note the card on its thread", error),
  );
}
