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
 * Notes on a thread that it has a card, whichever screen created it, so that nobody creates a second one. Never throws,
 * because the card exists: a user who sees an error would create another.
 */
export async function noteMailCard(
  { config }: Pick<AgentsContext, "config">,
  threadId: string,
  card: MailCard,
  /** The card's former id, if it was moved. If the thread has another card by now, it keeps that one. */
  formerId?: string,
): Promise<void> {
  // From now on the card decides which project the thread belongs to.
  const done = { converted: true, card, project: undefined };
  const noted = (stored: TriageEntry) =>
    formerId && stored.card && stored.card.cardId !== formerId ? stored : done;
  await patchTriage(config.email?.provider ?? "gmail", threadId, noted).catch((error: unknown) =>
    logFailure("inbox.convertToTask", "could not note the card on its thread", error),
  );
}
