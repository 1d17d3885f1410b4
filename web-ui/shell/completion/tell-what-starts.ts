import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";
import { refreshCards } from "../cards/card-lists.js";
import { startCard } from "../cards/start-card.js";

const NOTHING = { started: [], refused: [] };

/**
 * Tells which cards have waited for one that is done now and work by themselves, behind what else there is to say of
 * it. One that could not start is started as if somebody had pressed its button: that tells why, and asks what it needs.
 */
export async function tellWhatStarts(
  { slug, taskId }: { slug: string; taskId: string },
  news = "",
): Promise<void> {
  // By the answer it may have left its list, and not be in that of the done ones yet.
  const about = aboutCard(slug, taskId);
  const { started, refused } = await server.session.startedAfter.query({ taskId }).catch(() => NOTHING);
  const names = started.map(({ title }) => `"${title}"`).join(", ");
  const text = [news, names && `Started ${names}.`].filter(Boolean).join(" ");
  if (text) showToast(text, "success", about);
  if (started.length > 0) void refreshCards();
  for (const { cardId } of refused) await startCard({ slug, cardId });
}
