import { confirmDialog } from "../../kit/dialog-queue.js";
import { server } from "../../kit/rpc.js";

/** Asks before a card is closed whose change its client has never seen. What can't be known keeps no card open. */
export async function mayStayUnpublished(slug: string, cardId: string): Promise<boolean> {
  const isOpen = await server.board.hasUnpublishedChange.query({ slug, cardId }).catch(() => false);
  if (!isOpen) return true;
  return confirmDialog("The site is as it was. Publish first?", {
    title: "This change is not published",
    confirmLabel: "Complete without publishing",
    cancelLabel: "Back to publish",
  });
}
