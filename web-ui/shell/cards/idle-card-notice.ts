import { isInProgress } from "../../../common/records/columns.js";
import { showToast, type ToastAction } from "../../kit/toast-store.js";
import { pageCache } from "../page-cache.js";
import { aboutCard } from "./about-card.js";
import { resumeCard } from "./resume-card.js";
import { startCard } from "./start-card.js";

/**
 * After a card was moved to In Progress, notifies the user if no agent works on it. The user may expect one, but moving
 * a card doesn't start its agent. With `isUndo`, the card returns to where it was. Without a session here, it then lost
 * no agent, and a colleague's may be working on it.
 */
export async function notifyIfIdle(
  slug: string,
  cardId: string,
  toColumnId: string,
  { isUndo = false } = {},
): Promise<void> {
  if (!isInProgress(toColumnId)) return;
  const sessions = await pageCache.session.list.fetch({ slug }, { staleTime: 0 }).catch(() => null);
  const session = sessions?.[cardId];
  if (!sessions || session?.alive || session?.state === "running" || (isUndo && !session)) return;
  const action: ToastAction =
    session && session.state !== "idle"
      ? { label: "Resume", run: () => void resumeCard(slug, cardId) }
      : { label: "Start Task", run: () => void startCard({ slug, cardId }) };
  showToast("Moved. No agent works on it yet.", "info", { actions: [action], ...aboutCard(slug, cardId) });
}
