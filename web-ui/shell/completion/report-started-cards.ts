import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";
import { refreshCards } from "../cards/card-lists.js";
import { startCard } from "../cards/start-card.js";

const NOTHING = { started: [], refused: [] };

/**
 * Notifies the user which cards have waited for this one and start now. The notice begins with `news`. If the server
 * couldn't start a card, tries again as if the user had started it, because that shows the reason and asks for what is
 * missing.
 */
export async function reportStartedCards(
  { slug, taskId }: { slug: string; taskId: string },
  news = "",
): Promise<void> {
  // Read the title first. When the response arrives, the card may have left its list and not be in the list of done
  // cards yet.
  const about = aboutCard(slug, taskId);
  const { started, refused } = await server.session.startedAfter.query({ taskId }).catch(() => NOTHING);
  const names = started.map(({ title }) => `"${title}"`).join(", ");
  const text = [news, names && `Started ${names}.`].filter(Boolean).join(" ");
  if (text) showToast(text, "success", about);
  if (started.length > 0) void refreshCards();
  for (const { cardId } of refused) await startCard({ slug, cardId });
}
